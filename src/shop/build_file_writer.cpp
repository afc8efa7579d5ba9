/*
 * Creates a new file, appends bytes to it and forces them to the disk whenever 32 MiB or more have
 * gathered. The first failure is kept in failure_; from then on append and finish leave the file
 * alone and return that failure, which is also how a failed open comes to light. The destructor
 * only closes, so finish has to follow the last append.
 */
#include "shop/build_file_writer.h"

#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

namespace pexlo {

namespace {

constexpr std::uint64_t flush_step = 32 << 20;

std::error_code last_failure()
{
    return {errno, std::generic_category()};
}

}

BuildFileWriter::BuildFileWriter(const Path& path)
    : descriptor_(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644))
{
    if (descriptor_ < 0)
        failure_ = last_failure();
}

BuildFileWriter::~BuildFileWriter()
{
    if (descriptor_ >= 0)
        close(descriptor_);
}

Result<> BuildFileWriter::append(std::string_view bytes)
{
    unflushed_ += bytes.size();
    while (!failure_ && !bytes.empty()) {
        // A write may take just a part of the bytes, so the loop goes on with the rest; one that a
        // signal interrupted is tried again.
        auto written = write(descriptor_, bytes.data(), bytes.size());
        if (written >= 0)
            bytes.remove_prefix(static_cast<std::size_t>(written));
        else if (errno != EINTR)
            failure_ = last_failure();
    }
    if (failure_ || unflushed_ >= flush_step)
        return finish();
    return {};
}

Result<> BuildFileWriter::finish()
{
    unflushed_ = 0;
    if (!failure_ && fdatasync(descriptor_) != 0)
        failure_ = last_failure();
    if (failure_)
        return not_written(failure_);
    return {};
}

Result<> make_folders(const Path& folder)
{
    std::error_code failed;
    std::filesystem::create_directories(folder, failed);
    if (failed)
        return not_written(failed);
    return {};
}

std::unexpected<Error> not_written(std::error_code reason)
{
    return said(
        reason == std::errc::no_space_on_device
            ? "The disk is full. Make some room and try again."
            : "Pexlo could not write the game's files. Check that the games folder is not protected.");
}

}
