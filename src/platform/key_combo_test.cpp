#include "platform/key_combo.h"

#include <gtest/gtest.h>

namespace pexlo {

TEST(KeyCombo, IsWrittenOneWayOrRefusedWithTheReason)
{
    const std::pair<const char*, const char*> cases[] = {
        {" shift + control+m ", "Ctrl+Shift+M"},
        {"super+ALT+7", "Alt+Win+7"},
        {"f08", "F8"},
        {"F24", "F24"},
        {"pause", "Pause"},
        {"Ctrl+numpad0", "Ctrl+Numpad0"},
        {"Ctrl+NUMPADADD", "Ctrl+NumpadAdd"},
        {"Ctrl++\\", "Ctrl+\\"},
        {"Ctrl+f", "Ctrl+F"},
        {"M", "Add Ctrl, Alt or Shift: a key alone would stop working everywhere else."},
        {"Ctrl+A+B", "A key combination has one key and any of Ctrl, Alt, Shift and Win."},
        {"Ctrl+f25", "\"f25\" is not a key this can use."},
        {"Ctrl+Numpad10", "\"Numpad10\" is not a key this can use."},
        {"Ctrl+Num", "\"Num\" is not a key this can use."},
        {"Ctrl+ä", "\"ä\" is not a key this can use."},
        {"Ctrl+Alt", "Choose a key."},
        {"", "Choose a key."},
    };
    for (auto [text, expected] : cases) {
        auto combo = parse_key_combo(text, Modifiers::Required);
        EXPECT_EQ(combo ? combo_text(*combo) : combo.error().message(), expected) << text;
    }
    EXPECT_EQ(parse_key_combo("m", Modifiers::Optional), (KeyCombo{0, 'M'}));
}

}
