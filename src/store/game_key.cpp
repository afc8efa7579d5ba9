#include "store/game_key.h"

namespace pexlo {

std::string game_key(GameSource source, std::string_view external_id)
{
    std::string key(spelling(source));
    key += ':';
    key += external_id;
    return key;
}

GameSource stored_source(std::string_view text)
{
    return from_spelling<GameSource>(text).value_or(GameSource::Manual);
}

std::string display_name_for(GameSource source, std::string_view external_id, std::string_view name)
{
    // Steam's own test game, under whose number many games without one run.
    if (source == GameSource::Steam && external_id == "480")
        return "Spacewar";
    return std::string(name);
}

}
