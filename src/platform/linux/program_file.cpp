/*
 * Tells what a program, given by its drive path, says of itself: whether it can be run, its
 * product name, its icon as PNG and whether it asks for administrator rights. Drives turns the
 * path into a native one, and the three resource questions then read the PE resources afresh, so
 * nothing is kept between calls. The version resource is walked as nested nodes, one name at a
 * time. A path, resource or node that cannot be found gives an empty result or false.
 */
#include "platform/program_file.h"

#include <fstream>

#include <fmt/format.h>
#include <unistd.h>

#include "base/text.h"
#include "platform/drives.h"
#include "platform/linux/program_icon.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

constexpr std::size_t largest_version = 1u << 20;

// The version of a program is a tree: each node has a name, a value and further nodes behind it.
struct VersionNode {
    std::string name;
    // Both are views into the bytes given to take_node and must not outlive them; the name is a
    // converted copy.
    std::string_view value, children;
};

std::u16string utf16_at(std::string_view bytes, std::size_t offset)
{
    std::u16string text;
    for (; offset + 2 <= bytes.size() && u16_at(bytes, offset) != 0; offset += 2)
        text += static_cast<char16_t>(u16_at(bytes, offset));
    return text;
}

std::size_t aligned(std::size_t offset)
{
    // Rounds up to a multiple of four: 6 becomes 8, 8 stays.
    return (offset + 3) & ~std::size_t{3};
}

// Takes the next node off the front; none at the end or where the lengths make no sense.
std::optional<VersionNode> take_node(std::string_view& nodes)
{
    std::size_t length = u16_at(nodes, 0), value_length = u16_at(nodes, 2);
    // The header takes six bytes. Refusing less also means that each node taken shortens nodes, so
    // the loop in child ends whatever the bytes say.
    if (length < 6 || length > nodes.size())
        return std::nullopt;
    auto node = nodes.substr(0, length);
    nodes.remove_prefix(std::min(aligned(length), nodes.size()));
    auto name = utf16_at(node, 6);
    // The value follows the name, its closing zero and the padding: for the 11 characters of
    // Translation, 6 + 12 * 2 = 30 is rounded up to 32.
    auto value = std::min(aligned(6 + (name.size() + 1) * 2), node.size());
    if (u16_at(node, 4) == 1) // a text, counted in characters
        value_length *= 2;
    auto end = std::min(value + value_length, node.size());
    return VersionNode{utf8_from_utf16(name), node.substr(value, end - value),
                       node.substr(std::min(aligned(end), node.size()))};
}

std::optional<VersionNode> child(std::string_view nodes, std::string_view name)
{
    while (auto node = take_node(nodes))
        if (equal_ignoring_ascii_case(node->name, name))
            return node;
    return std::nullopt;
}

std::optional<std::string> product_name_in(std::string_view version)
{
    auto root = take_node(version);
    if (!root)
        return std::nullopt;
    auto languages = child(root->children, "VarFileInfo");
    auto translation = languages ? child(languages->children, "Translation") : std::nullopt;
    auto texts = child(root->children, "StringFileInfo");
    if (!translation || translation->value.size() < 4 || !texts)
        return std::nullopt;
    // Just the first pair counts. A pair of 0x0409 and 1200 looks for the table 040904b0; a
    // program whose texts stand under another language gets no name.
    auto language = fmt::format("{:04x}{:04x}", u16_at(translation->value, 0), u16_at(translation->value, 2));
    auto table = child(texts->children, language);
    auto name = table ? child(table->children, "ProductName") : std::nullopt;
    if (!name)
        return std::nullopt;
    auto text = std::string(trim(utf8_from_utf16(utf16_at(name->value, 0))));
    return text.empty() ? std::nullopt : std::optional(text);
}

class LinuxProgramFile final : public ProgramFile {
public:
    explicit LinuxProgramFile(std::shared_ptr<Drives> drives) : drives_(std::move(drives)) {}

    bool is_program(std::string_view path) override
    {
        auto native = drives_->to_native(path);
        std::error_code error;
        if (!native || !std::filesystem::is_regular_file(*native, error))
            return false;
        if (equal_ignoring_ascii_case(file_extension(path), "exe"))
            return true;
        std::string start(4, '\0');
        std::ifstream(*native, std::ios::binary).read(start.data(), 4);
        // A file of fewer than four bytes leaves zeros in start, so it cannot match ELF. That
        // literal is split because the E would otherwise be read as another hexadecimal digit of
        // \x7f.
        return access(native->c_str(), X_OK) == 0 && (start == "\x7f"
                                                               "ELF" ||
                                                      start.starts_with("#!"));
    }

    std::optional<std::string> product_name(std::string_view program) override
    {
        auto resources = read(program);
        auto version = resources ? resources->find(PeResources::Type::Version) : std::nullopt;
        return version && version->size() <= largest_version ? product_name_in(*version) : std::nullopt;
    }

    std::optional<Icon> icon(std::string_view program, int size) override
    {
        auto resources = read(program);
        auto png = resources ? program_icon(*resources, static_cast<std::uint32_t>(size)) : std::nullopt;
        return png ? std::optional(Icon{std::move(*png)}) : std::nullopt;
    }

    bool wants_administrator(std::string_view program) override
    {
        auto resources = read(program);
        auto manifest = resources ? resources->find(PeResources::Type::Manifest) : std::nullopt;
        if (!manifest)
            return false;
        auto level = manifest->find("requestedExecutionLevel");
        // The search ends at the > that closes this tag, so the word elsewhere in the manifest
        // does not count. Without a > it goes on to the end.
        return level != manifest->npos &&
               manifest->substr(level, manifest->find('>', level) - level).find("requireAdministrator") !=
                   manifest->npos;
    }

private:
    std::optional<PeResources> read(std::string_view program)
    {
        auto native = drives_->to_native(program);
        return native ? PeResources::read(*native) : std::nullopt;
    }

    std::shared_ptr<Drives> drives_;
};

}

std::shared_ptr<ProgramFile> linux_program_file(std::shared_ptr<Drives> drives)
{
    return std::make_shared<LinuxProgramFile>(std::move(drives));
}

}
