/*
 * Splits a stream of FLV bytes, arriving in pieces of any size, into H.264 pictures. A tag that is
 * not yet whole waits in `pending_` for the next add(). The latest parameters are kept in
 * `parameters_`, to be put before key pictures.
 */
#include "link/flv_reader.h"

#include <algorithm>

namespace pexlo {

namespace {

constexpr std::size_t file_head = 13, tag_head = 11, tag_tail = 4;
constexpr std::size_t video_tag = 9, key_picture = 1, parameters_packet = 0, picture_packet = 1;

// Gives fewer bytes when fewer are left, so a wrong length cannot lead past the end.
std::string_view take(std::string_view& bytes, std::size_t count)
{
    auto taken = bytes.substr(0, count);
    bytes.remove_prefix(taken.size());
    return taken;
}

// The highest byte comes first: 0, 1, 2 make 258.
std::size_t take_number(std::string_view& bytes, std::size_t digits)
{
    std::size_t number = 0;
    for (unsigned char digit : take(bytes, digits))
        number = number << 8 | digit;
    return number;
}

// Replaces the length in front of a unit with a start code.
void move_unit(std::string_view& from, std::size_t length_digits, std::string& to)
{
    auto length = take_number(from, length_digits);
    to.append("\0\0\0\1", 4).append(take(from, length));
}

}

std::vector<std::string> FlvReader::add(std::string_view bytes)
{
    std::string_view rest = pending_.append(bytes);
    if (!begun_ && rest.size() < file_head)
        return {};
    if (!std::exchange(begun_, true))
        take(rest, file_head);

    std::vector<std::string> pictures;
    while (rest.size() >= tag_head) {
        // Reading the head from a copy leaves `rest` at the start of a tag that is still
        // incomplete.
        auto head = rest;
        auto type = take_number(head, 1), size = take_number(head, 3);
        if (rest.size() < tag_head + size + tag_tail)
            break;
        auto body = take(rest, tag_head + size + tag_tail).substr(tag_head, size);
        if (type != video_tag)
            continue;
        // The upper four bits tell the kind of picture: 0x17 gives 1, a key picture.
        bool is_key = take_number(body, 1) >> 4 == key_picture;
        auto packet = take_number(body, 1);
        take(body, 3); // when to show it
        if (packet == parameters_packet) {
            read_parameters(body);
        } else if (packet == picture_packet) {
            auto& picture = pictures.emplace_back(is_key ? parameters_ : "");
            while (!body.empty())
                move_unit(body, 4, picture);
        }
    }
    // `rest` points into `pending_`, so this must wait until the reading is done.
    pending_.erase(0, pending_.size() - rest.size());
    return pictures;
}

void FlvReader::read_parameters(std::string_view record)
{
    parameters_.clear();
    take(record, 5);
    for (std::size_t count_bits : {0x1f, 0xff}) // the sequence's, then the pictures'
        for (auto count = take_number(record, 1) & count_bits; count > 0; --count)
            move_unit(record, 2, parameters_);
}

}
