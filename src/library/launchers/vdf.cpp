/*
 * Turns Steam's text format into a tree of VdfValue and looks entries up in it. parse_vdf takes
 * tokens from Tokens in pairs, a key and then its text or an opening brace, and keeps the open
 * sections on a stack. A text is read whole or refused whole. The lookups accept null and return
 * null, so they can be chained down a path without checks in between.
 */
#include "library/launchers/vdf.h"

namespace pexlo {

namespace {

// Steam nests a handful of sections. A file that goes deeper than this is none of its own.
constexpr std::size_t deepest_section = 100;

class Tokens {
public:
    enum class Kind { Text, Open, Close, End, Wrong };

    explicit Tokens(std::string_view text) : text_(text) {}

    // `content` is written for quoted text alone; braces and the end leave it as it was.
    Kind next(std::string& content)
    {
        skip_space_and_comments();
        if (position_ == text_.size())
            return Kind::End;
        switch (text_[position_++]) {
        case '{':
            return Kind::Open;
        case '}':
            return Kind::Close;
        case '"':
            return read_quoted(content) ? Kind::Text : Kind::Wrong;
        default:
            return Kind::Wrong;
        }
    }

private:
    void skip_space_and_comments()
    {
        while (position_ < text_.size()) {
            auto byte = static_cast<unsigned char>(text_[position_]);
            if (byte == ' ' || (byte >= '\t' && byte <= '\r')) {
                ++position_;
            } else if (text_.substr(position_, 2) == "//") {
                // A comment on the last line has no newline; find() then gives npos, which min()
                // turns into the end of the text.
                position_ = std::min(text_.find('\n', position_), text_.size());
            } else if (byte >= 0x80) {
                auto next = position_;
                auto character = next_char(text_, next);
                // A byte order mark, or a character that trim() removes, counts as space. Another
                // one stays where it is, and next() answers Wrong for it.
                if (character != 0xFEFF && !trim(text_.substr(position_, next - position_)).empty())
                    return;
                position_ = next;
            } else {
                return;
            }
        }
    }

    // Starts behind the opening quote and copies runs up to the next quote or backslash. A text
    // that ends before its closing quote is refused.
    bool read_quoted(std::string& content)
    {
        content.clear();
        for (;;) {
            auto stop = position_;
            while (stop < text_.size() && text_[stop] != '"' && text_[stop] != '\\')
                ++stop;
            if (stop == text_.size())
                return false;
            content.append(text_, position_, stop - position_);
            position_ = stop + 1;
            if (text_[stop] == '"')
                return true;
            if (position_ == text_.size())
                return false;
            char escaped = text_[position_++];
            // Besides \n and \t an escaped character stands for itself, so C:\\Games gives
            // C:\Games and \" a quote.
            content += escaped == 'n' ? '\n' : escaped == 't' ? '\t' : escaped;
        }
    }

    std::string_view text_;
    std::size_t position_ = 0;
};

}

std::optional<VdfValue> parse_vdf(std::string_view text)
{
    // Names are cut by bytes now and then; that must not cost the whole file.
    std::string repaired;
    // `repaired` owns the new text and must live as long as `tokens`, which holds a view of it.
    if (!is_utf8(text))
        text = repaired = utf8_lossy(text);

    using Kind = Tokens::Kind;
    Tokens tokens(text);
    VdfValue root{.is_section = true};
    std::vector<VdfValue*> open = {
        &root}; // only the last entry of each is open, so these stay where they are
    std::string key, content;
    for (;;) {
        switch (tokens.next(key)) {
        case Kind::End:
            // More than the root on the stack means that a closing brace is missing.
            return open.size() == 1 ? std::optional(std::move(root)) : std::nullopt;
        case Kind::Close:
            // A brace too many closes the root itself and leaves the stack empty.
            open.pop_back();
            if (open.empty())
                return std::nullopt;
            continue;
        case Kind::Text:
            break;
        default:
            return std::nullopt;
        }
        auto value = tokens.next(content);
        if (value == Kind::Text) {
            // Both strings may be moved from, since read_quoted() clears its target before it
            // fills it.
            open.back()->entries.push_back({std::move(key), {.text = std::move(content)}});
        } else if (value == Kind::Open && open.size() < deepest_section) {
            // The root counts towards the limit of 100, so 99 sections fit inside one another and
            // the next one refuses the file.
            open.back()->entries.push_back({std::move(key), {.is_section = true}});
            open.push_back(&open.back()->entries.back().value);
        } else {
            return std::nullopt;
        }
    }
}

// Of several entries with the same key the first one wins. The pointer leads into the tree and
// holds as long as that is neither changed nor destroyed.
const VdfValue* find_entry(const VdfValue* value, std::string_view key)
{
    if (value)
        for (const auto& entry : value->entries)
            if (equal_ignoring_ascii_case(entry.key, key))
                return &entry.value;
    return nullptr;
}

std::optional<std::string_view> text_entry(const VdfValue* value, std::string_view key)
{
    const auto* entry = find_entry(value, key);
    // A section gives nothing, while an empty text gives an empty view. The view points into the
    // tree.
    return entry && !entry->is_section ? std::optional<std::string_view>(entry->text) : std::nullopt;
}

}
