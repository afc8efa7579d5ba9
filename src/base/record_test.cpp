/*
 * Runs JSON texts through from_json and back through to_json, and compares the whole outcome with
 * an expected string. A text that is accepted must come back in its written form, and one that is
 * refused must give the exact error with its line and column, so a single row covers parsing,
 * field rules and wording. The record types declared first supply the field rules, number widths
 * and nesting that the rows need. A second test starts from C++ values instead, for escapes,
 * number formats and the indented layout.
 */
#include "base/record.h"

#include <gmock/gmock.h>

namespace pexlo {

namespace {

// The enumerators must stand in the order of their spellings, because the number of the value is
// the index into that list: Wild is 1 and so reads and writes as "WILD".
enum class Mood { Calm, Wild };
SPELLINGS(Mood, "CALM", "WILD")

struct Pet {
    std::string name;
    std::optional<std::string> owner;
    Mood mood{};
    bool tame = true;
    std::vector<std::string> tricks;
    // This order is also that of the array form and of the written keys. In ["Rex",null,"WILD"]
    // the places go to name, owner and mood, while tame and tricks keep their initial values.
    RECORD(Pet, name, owner, mood, DEFAULTED(tame), LEFT_OUT(tricks))
};

struct Numbers {
    // Not zero, so that a default that was kept can be told from a number that was merely cleared:
    // "{}" must give 7.
    std::uint8_t small = 7;
    std::int64_t big = 0;
    std::uint64_t size = 0;
    double real = 0;
    std::optional<std::array<double, 2>> at;
    // With a default for every field, a row can stop at the value that it tests: "[256]" ends at
    // small, "[1,9223372036854775808]" at big.
    RECORD(Numbers, DEFAULTED(small), DEFAULTED(big), DEFAULTED(size), DEFAULTED(real), DEFAULTED(at))
};

struct Shelter {
    std::map<std::string, Pet> pets;
    Secret code;
    json notes;
    // The cited name differs from the type's own to show which of the two errors use: they say
    // "struct House".
    RECORD_CITED(Shelter, "House", pets, DEFAULTED(code), DEFAULTED(notes))
};

// The record written again, or why the text was refused.
template <class T>
std::string read_and_write(std::string_view text)
{
    auto value = from_json<T>(text);
    return value ? to_json(*value) : value.error().text();
}

// Every instance of read_and_write has the same signature, so a plain function pointer lets rows
// for different types share one table.
struct ReadingCase {
    std::string (*read)(std::string_view);
    std::string text, result;
};

std::string nested(int levels)
{
    // The parentheses select the constructor for a count and a character; braces would ask for a
    // list of characters. nested(2) gives "[[]]".
    return std::string(levels, '[') + std::string(levels, ']');
}

TEST(Record, IsReadFromJson)
{
    constexpr auto pet = read_and_write<Pet>;
    constexpr auto numbers = read_and_write<Numbers>;
    constexpr auto shelter = read_and_write<Shelter>;
    // Has no field rules to fail, so its rows reach the syntax checks and the nesting limit, which
    // lies between 127 and 128 levels.
    constexpr auto any = read_and_write<json>;
    const std::string rex = R"({"name":"Rex","owner":null,"mood":"WILD","tame":true})";
    // Columns count from 1 and point at the last character read: in "[256]" the number ends at
    // column 4. The text with a zero byte needs its explicit length, as a bare literal would end
    // at that byte.
    const ReadingCase cases[] = {
        // Keys: in any order, unknown ones skipped, compared exactly, never twice.
        {pet, R"({"mood":"WILD","colour":{"a":[1]},"name":"Rex"})", rex},
        {pet, R"({"name":"Rex","owner":null,"mood":{"WILD":null},"tricks":[]})", rex},
        {pet, R"({"Name":"Rex","mood":"WILD"})", "missing field `name` at line 1 column 28"},
        {pet, R"({"owner":"Ann"})", "missing field `name` at line 1 column 15"},
        {pet, R"({"name":"Rex","name":"Max"})", "duplicate field `name` at line 1 column 26"},
        // Only absence gives a default, and only an optional field takes null.
        {pet, R"({"name":"Rex","mood":"WILD","tame":null})",
         "invalid type: null, expected a boolean at line 1 column 39"},
        {pet, R"({"name":null})", "invalid type: null, expected a string at line 1 column 12"},
        // The array form: what has no default must be there, optional or not.
        {pet, R"(["Rex",null,"WILD"])", rex},
        {pet, R"(["Rex"])", "invalid length 1, expected struct Pet with 5 elements at line 1 column 7"},
        {pet, R"(["Rex",null,"WILD",true,[],1])",
         "invalid length 6, expected fewer elements in array at line 1 column 28"},
        {pet, "\n \"Rex\"", "invalid type: string, expected struct Pet at line 2 column 6"},
        // Choices.
        {pet, R"({"name":"Rex","mood":"wild"})",
         "unknown variant, expected one of `CALM`, `WILD` at line 1 column 27"},
        {pet, R"({"name":"Rex","mood":{"WILD":1}})",
         "invalid type: integer, expected null at line 1 column 31"},
        {pet, R"({"name":"Rex","mood":{"WILD":null,"CALM":null}})",
         "invalid value: map, expected map with a single key at line 1 column 46"},
        // Numbers: whole where a whole one is wanted, and inside the width.
        {numbers, "{}", R"({"small":7,"big":0,"size":0,"real":0.0,"at":null})"},
        {numbers, "[]", R"({"small":7,"big":0,"size":0,"real":0.0,"at":null})"},
        {numbers, "[255,-9223372036854775808,18446744073709551615,3,[1,0.25]]",
         R"({"small":255,"big":-9223372036854775808,"size":18446744073709551615,"real":3.0,"at":[1.0,0.25]})"},
        {numbers, "[256]", "invalid value: integer out of range, expected u8 at line 1 column 4"},
        {numbers, "[-1]", "invalid value: integer out of range, expected u8 at line 1 column 3"},
        {numbers, "[1.0]", "invalid type: floating point number, expected u8 at line 1 column 4"},
        {numbers, "[-0]", "invalid type: floating point number, expected u8 at line 1 column 3"},
        {numbers, "[1,9223372036854775808]",
         "invalid value: integer out of range, expected i64 at line 1 column 22"},
        {numbers, "[1,1,18446744073709551616]",
         "invalid type: floating point number, expected u64 at line 1 column 25"},
        {numbers, R"({"at":[1]})", "invalid length 1, expected an array of length 2 at line 1 column 9"},
        // A map keeps the later of two values; a failure deep inside is found in the text.
        {shelter, R"({"pets":{"a":["Max",null,"CALM"],"a":["Rex",null,"WILD"]},"notes":{"b":1,"a":2,"b":3}})",
         R"({"pets":{"a":)" + rex + R"(},"code":"","notes":{"a":2,"b":3}})"},
        {shelter, "{ \"pets\": {\n  \"a, \\\"]\": [\"Rex\", null, \"CALM\"],\n  \"b\": {\"name\": 5 }}}",
         "invalid type: integer, expected a string at line 3 column 17"},
        {shelter, R"([{},"secret",{},5])",
         "invalid length 4, expected fewer elements in array at line 1 column 17"},
        {shelter, "[]", "invalid length 0, expected struct House with 3 elements at line 1 column 2"},
        // Texts that are no JSON.
        {any, "", "EOF while parsing a value at line 1 column 0"},
        {any, "{\"a\":", "EOF while parsing a value at line 1 column 5"},
        {any, "[1,]", "invalid JSON at line 1 column 4"},
        {any, "{} x", "trailing characters at line 1 column 4"},
        {any, "\xef\xbb\xbf{}", "invalid JSON at line 1 column 1"},
        {any, std::string("{}\0{", 4), "invalid JSON at line 1 column 3"},
        {any, "\"\xff\"", "invalid JSON at line 1 column 2"},
        {any, R"("\ud800")", "invalid JSON at line 1 column 8"},
        {any, nested(127), nested(127)},
        {any, nested(128), "recursion limit exceeded"},
    };
    // EXPECT_EQ carries on after a mismatch, so one run reports each failing row, and the input is
    // printed to identify it.
    for (const auto& [read, text, result] : cases)
        EXPECT_EQ(read(text), result) << text;
}

TEST(Record, IsWrittenAsJson)
{
    // Quote, newline and the control character 1 must be escaped, while 0x7f, the slash and the
    // non-ASCII letter pass unchanged.
    Pet pet{"Zoë \"Z\"\n\x01\x7f/", "Ann", Mood::Calm, false, {"sit"}};
    EXPECT_EQ(to_json(pet),
              "{\"name\":\"Zoë \\\"Z\\\"\\n\\u0001\x7f/\",\"owner\":\"Ann\",\"mood\":\"CALM\",\"tame\":false,"
              "\"tricks\":[\"sit\"]}");
    // A byte that is not UTF-8 is replaced on writing, although the same byte is refused on
    // reading.
    EXPECT_EQ(to_json(Pet{.name = "a\xff"}), R"({"name":"a�","owner":null,"mood":"CALM","tame":true})");

    constexpr double infinite = std::numeric_limits<double>::infinity();
    // A whole double keeps its ".0" and zero keeps its sign; infinity has no JSON form and becomes
    // null.
    const std::pair<double, std::string> numbers[] = {{1.5, "1.5"},   {2, "2.0"},         {0.1, "0.1"},
                                                      {-0.0, "-0.0"}, {5e-324, "5e-324"}, {infinite, "null"}};
    for (const auto& [number, text] : numbers)
        EXPECT_EQ(to_json(number), text);

    Shelter shelter;
    shelter.pets["a"] = {.name = "Rex"};
    // The keys are given out of order on purpose: they come out sorted, and on one line even in
    // the indented layout, since a free JSON value is inserted as finished text.
    shelter.notes = {{"sessions", 1}, {"appVersion", json::array()}};
    EXPECT_EQ(to_json(shelter, JsonWriter::Layout::Indented), R"({
  "pets": {
    "a": {
      "name": "Rex",
      "owner": null,
      "mood": "CALM",
      "tame": true
    }
  },
  "code": "",
  "notes": {"appVersion":[],"sessions":1}
})");
    // Without elements there is no line break between the brackets.
    EXPECT_EQ(to_json(std::vector<int>(), JsonWriter::Layout::Indented), "[]");
}

}

}
