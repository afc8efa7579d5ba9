#include "base/files.h"

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/file_replacement.h"
#include "base/log.h"

namespace pexlo {

namespace {

class OpenFile {
public:
    OpenFile(const Path& path, int flags) : descriptor_(open(path.c_str(), flags | O_CLOEXEC, 0600)) {}
    ~OpenFile()
    {
        if (descriptor_ >= 0)
            close(descriptor_);
    }
    OpenFile(const OpenFile&) = delete;
    explicit operator bool() const { return descriptor_ >= 0; }
    int descriptor() const { return descriptor_; }

private:
    int descriptor_;
};

std::unexpected<Error> not_written(const Path& path, int reason)
{
    log_warning("{} was not written: {}", path.filename().string(), std::generic_category().message(reason));
    return said(reason == ENOSPC
                    ? "The disk is full. Make some room and try again."
                    : "Pexlo could not write a file. Check that the disk is not full or protected.");
}

bool write_all(int file, std::string_view content)
{
    while (!content.empty()) {
        auto written = write(file, content.data(), content.size());
        if (written < 0 && errno == EINTR)
            continue;
        if (written <= 0)
            return false;
        content.remove_prefix(static_cast<std::size_t>(written));
    }
    return true;
}

}

std::optional<std::string> read_file(const Path& path, std::size_t limit)
{
    // A pipe in the place of a file would wait for somebody to write into it.
    OpenFile file(path, O_RDONLY | O_NONBLOCK);
    struct stat facts;
    if (!file || fstat(file.descriptor(), &facts) != 0 || S_ISDIR(facts.st_mode))
        return std::nullopt;
    // The size is only a first guess: files of the system say 0, others may grow meanwhile.
    std::string content(std::min(static_cast<std::size_t>(facts.st_size), limit) + 1, '\0');
    std::size_t size = 0;
    for (;;) {
        if (size == content.size())
            content.resize(size * 2 + 4096);
        auto got = read(file.descriptor(), content.data() + size, content.size() - size);
        if (got < 0 && errno == EINTR)
            continue;
        if (got < 0)
            return std::nullopt;
        if (got == 0)
            break;
        size += static_cast<std::size_t>(got);
        if (size > limit)
            return std::nullopt;
    }
    content.resize(size);
    return content;
}

Result<> replace_file(const Path& path, std::string_view content)
{
    FileReplacement file(path);
    TRY(file.append(content));
    return file.finish();
}

FileReplacement::FileReplacement(Path path) : path_(std::move(path)), beside_(Path(path_) += ".tmp")
{
    std::error_code failed;
    std::filesystem::create_directories(path_.parent_path(), failed);
    descriptor_ = open(beside_.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    if (descriptor_ < 0)
        failure_ = errno;
}

FileReplacement::~FileReplacement()
{
    if (descriptor_ < 0)
        return;
    close(descriptor_);
    unlink(beside_.c_str());
}

Result<> FileReplacement::append(std::string_view bytes)
{
    if (!failure_ && !write_all(descriptor_, bytes))
        failure_ = errno ? errno : EIO;
    if (failure_)
        return not_written(path_, failure_);
    return {};
}

Result<> FileReplacement::finish()
{
    if (failure_ || fsync(descriptor_) != 0)
        return not_written(path_, failure_ ? failure_ : errno);
    if (rename(beside_.c_str(), path_.c_str()) != 0)
        return said("Pexlo could not replace a file. Check that the disk is not protected.");
    close(std::exchange(descriptor_, -1));
    // The new name itself lasts over a power cut only once its folder is flushed.
    if (OpenFile folder(path_.parent_path(), O_RDONLY | O_DIRECTORY); folder)
        fsync(folder.descriptor());
    return {};
}

Result<bool> create_file(const Path& path, std::string_view content)
{
    std::error_code failed;
    std::filesystem::create_directories(path.parent_path(), failed);
    OpenFile file(path, O_WRONLY | O_CREAT | O_EXCL);
    if (!file && errno == EEXIST)
        return false;
    if (!file)
        return not_written(path, errno);
    if (!write_all(file.descriptor(), content)) {
        int reason = errno;
        unlink(path.c_str());
        return not_written(path, reason);
    }
    return true;
}

void keep_as_bad(const Path& path)
{
    auto kept = path;
    kept += ".bad";
    std::error_code failed;
    std::filesystem::rename(path, kept, failed);
    if (!failed)
        log_warning("{} did not read and was kept as {}", path.filename().string(), kept.filename().string());
}

TemporaryFolder::TemporaryFolder()
{
    std::error_code missing;
    auto name = (std::filesystem::temp_directory_path(missing) / "pexlo-XXXXXX").string();
    if (missing || !mkdtemp(name.data()))
        std::abort();
    path_ = name;
}

TemporaryFolder::~TemporaryFolder()
{
    std::error_code failed;
    std::filesystem::remove_all(path_, failed);
}

}
