// Commands that read taste profiles from the service: the user's, a game's, and what follows from them.
#include "api/client.h"
#include "base/argument.h"
#include "base/text.h"
#include "library/commands.h"
#include "records/taste.h"

namespace pexlo {

namespace {

// Not everybody may see every profile: a refusal signs nobody out.
template <class T>
Result<T> fetch_taste(Core& core, std::string path)
{
    return core.api->fetch<T>({.unauthorized = Unauthorized::IsRejected,
                               .path = std::move(path),
                               .web = true,
                               .query = {{"lang", "en"}}});
}

Result<MemberDna> dna_mine(Core& core)
{
    return fetch_taste<MemberDna>(core, "/users/me/dna");
}

Result<DnaFriends> dna_friends(Core& core)
{
    return fetch_taste<DnaFriends>(core, "/users/me/dna/friends");
}

Result<DnaPicks> dna_picks(Core& core)
{
    return fetch_taste<DnaPicks>(core, "/users/me/dna/picks");
}

Result<GameDna> game_dna(Core& core, std::string slug)
{
    TRY(check_arg_length(slug));
    return fetch_taste<GameDna>(core, "/games/" + url_encode(slug) + "/dna");
}

}

void add_taste_commands(Commands& commands)
{
    commands.add("dna_mine", dna_mine);
    commands.add("dna_friends", dna_friends);
    commands.add("dna_picks", dna_picks);
    commands.add("game_dna", game_dna);
}

}
