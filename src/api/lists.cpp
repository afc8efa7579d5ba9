/*
 * Takes a JSON text apart into the object with its lists emptied and the items of each list, then
 * puts back only those items that read on their own. The items are views into the text, which must
 * outlive them. The emptied object is tried first, because without it no item can be saved.
 */
#include "api/lists.h"

#include "base/log.h"
#include "base/text.h"

namespace pexlo {

namespace {

struct List {
    std::size_t place = 0; // behind its opening bracket, in the frame
    std::vector<std::string_view> items;
};

struct Pieces {
    std::string frame; // the object, its lists empty
    std::vector<List> lists;
};

// Looks at quotes and brackets only, so that what no parser would take still has a beginning and an end.
Pieces take_apart(std::string_view text)
{
    Pieces pieces;
    std::size_t depth = 0, from = 0;
    bool in_text = false, in_list = false;
    for (std::size_t at = 0; at < text.size(); ++at) {
        char c = text[at];
        if (in_text) {
            // Skips the escaped character, so that \" does not end the text.
            at += c == '\\';
            in_text = c != '"';
            continue;
        }
        in_text = c == '"';
        // Depth 2 is directly inside the list; commas of nested values lie deeper.
        if (in_list && depth == 2 && (c == ',' || c == ']')) {
            if (auto item = trim(text.substr(from, at - from)); !item.empty())
                pieces.lists.back().items.push_back(item);
            in_list = c == ',';
            from = in_list ? at + 1 : at;
        } else if (depth == 1 && c == '[') {
            // {"a":[1,2],"b":3} gives the frame {"a":[],"b":3} and the place 6.
            pieces.frame += text.substr(from, at + 1 - from);
            pieces.lists.push_back({.place = pieces.frame.size()});
            in_list = true;
            from = at + 1;
        }
        if (c == '[' || c == '{')
            ++depth;
        else if (c == ']' || c == '}')
            --depth;
    }
    // A list without an end leaves the frame unclosed, so that it is refused.
    if (!in_list)
        pieces.frame += text.substr(from);
    return pieces;
}

}

std::optional<std::string> without_unreadable_items(std::string_view text, bool (*reads)(std::string_view))
{
    const auto [frame, lists] = take_apart(text);
    if (!reads(frame))
        return std::nullopt;
    std::string kept;
    std::size_t copied = 0, left_out = 0;
    for (const auto& list : lists) {
        kept.append(frame, copied, list.place - copied);
        copied = list.place;
        std::string_view separator;
        for (auto item : list.items) {
            // The other lists are empty here, so a bad neighbour cannot matter.
            if (reads(std::string(frame).insert(list.place, item)))
                kept.append(std::exchange(separator, ",")).append(item);
            else
                ++left_out;
        }
    }
    log_warning("Items of the service's answer that do not read are left out: {}", left_out);
    return kept.append(frame, copied);
}

}
