/*
 * Writes the desktop's texts about Pexlo and reads them back: the menu entry with its quoted
 * command line, and the line in mimeapps.list that ties the pexlo link scheme to that entry. All
 * of it works on strings in memory, so loading and saving are up to the caller. A list is cut into
 * views of the caller's text, changed as lines and joined again, so that text has to live until
 * the result is built.
 */
#include "platform/linux/desktop_entry.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"

namespace pexlo {

namespace {

constexpr std::string_view defaults = "[Default Applications]", link_key = "x-scheme-handler/pexlo=";

using Lines = std::vector<std::string_view>;

Lines lines_of(std::string_view text)
{
    auto lines = split(text, '\n');
    // The newline that ends the last line leaves an empty piece behind it. Kept, it would come out
    // of text_of as one more blank line at each rewrite.
    if (!lines.empty() && lines.back().empty())
        lines.pop_back();
    return lines;
}

std::string text_of(const Lines& lines)
{
    std::string text;
    for (auto line : lines)
        text.append(line).push_back('\n');
    return text;
}

Lines::iterator end_of_group(Lines& lines, Lines::iterator heading)
{
    return std::find_if(heading + 1, lines.end(), [](auto line) { return line.starts_with('['); });
}

std::string link_line()
{
    return fmt::format("{}{}", link_key, entry_name);
}

// What the quotes leave special comes after a backslash, and every backslash is doubled because the file's
// texts have escapes of their own.
std::string in_quotes(const std::string& word)
{
    std::string text = "\"";
    for (char character : word) {
        // A dollar sign becomes two backslashes and itself, a backslash becomes four, and a
        // percent sign two, because a single one would begin a field code such as %u.
        if (std::string_view("\"`$\\").contains(character))
            text += "\\\\";
        text += character;
        if (character == '%' || character == '\\')
            text += character;
    }
    return text + '"';
}

}

std::string command_line(const Path& program, const std::vector<std::string>& settings)
{
    // GLib looks for the first word before it reads "%%" as "%", and would not find it.
    std::string command = !settings.empty() || program.string().contains('%') ? "env " : "";
    for (const auto& setting : settings)
        command += in_quotes(setting) + " ";
    return command + in_quotes(program.string());
}

std::string menu_entry(const Path& program)
{
    // TryExec is a plain path without quotes, so doubling the backslashes is enough here.
    // program_of_entry undoes just that.
    std::string plain;
    for (char character : program.string())
        plain.append(character == '\\' ? 2 : 1, character);
    return fmt::format("[Desktop Entry]\n"
                       "Type=Application\n"
                       "Name=Pexlo\n"
                       "Comment=Track the games you play\n"
                       "Icon=net.pexlo.desktop\n"
                       "Categories=Game;\n"
                       "TryExec={0}\n"
                       "Exec={1} %u\n"
                       "MimeType=x-scheme-handler/pexlo;\n"
                       "Actions=uninstall;\n"
                       "\n"
                       "[Desktop Action uninstall]\n"
                       "Name=Remove Pexlo\n"
                       "Exec={1} --uninstall\n",
                       plain, command_line(program));
}

std::optional<Path> program_of_entry(std::string_view entry)
{
    constexpr std::string_view key = "TryExec=";
    for (auto line : split(entry, '\n')) {
        if (!line.starts_with(key))
            continue;
        std::string program;
        for (auto at = key.size(); at < line.size(); ++at) {
            program += line[at];
            // Adds one on the first backslash of a pair, which skips the second: a\\b in the file
            // is read as a\b.
            at += line.substr(at).starts_with("\\\\");
        }
        if (program.starts_with('/'))
            return program;
    }
    return std::nullopt;
}

std::string with_link_handler(std::string_view list)
{
    auto lines = lines_of(list);
    auto heading = std::ranges::find(lines, defaults, trim);
    // Inserting may move the vector's storage, so the heading is taken anew from the result.
    if (heading == lines.end())
        heading = lines.insert(lines.end(), defaults);
    // The lines only view this string, so it has to outlive text_of.
    auto own = link_line();
    auto end = end_of_group(lines, heading);
    auto present = std::find_if(heading, end, [](auto line) { return line.starts_with(link_key); });
    if (present != end)
        *present = own;
    else
        lines.insert(heading + 1, own);
    return text_of(lines);
}

std::string without_link_handler(std::string_view list)
{
    auto lines = lines_of(list);
    auto own = link_line();
    // Lines that name another program stay, even for the same links. Without a match the list goes
    // back byte for byte, also when its last line has no newline.
    if (std::erase_if(lines, [&](auto line) { return line == own || line == own + ';'; }) == 0)
        return std::string(list);
    auto heading = std::ranges::find(lines, defaults, trim);
    // A heading directly followed by another heading, or by the end, has nothing left below it and
    // goes too.
    if (heading != lines.end() && end_of_group(lines, heading) == heading + 1)
        lines.erase(heading);
    return text_of(lines);
}

}
