/*
 * Generates real identities by username and keeps the latest one per name in a map that the
 * service's handler shares, so a request for keys is answered with whatever has been added by
 * then. Channel keys take another path: each is made and wrapped on the spot and registered as a
 * fixed answer under its channel's address. The free functions need no service and turn an
 * identity into what others would receive from it.
 */
#include "e2e/fake/fake_keys.h"

#include "e2e/formats/fields.h"
#include "e2e/state.h"

namespace pexlo {

FakeKeys::FakeKeys(FakeHttp& service)
    : service_(service), people_(std::make_shared<Guarded<std::map<std::string, Identity>>>())
{
    // The handler captures the shared pointer and not `this`, so the map lives as long as either
    // holds it. Names that nobody added are left out of the answer, which is still a 200.
    service.answer("POST /app/e2e/keys", [people = people_](const HttpRequest& request) {
        auto known = people->copy();
        auto asked = read_json(request.body);
        PublishedKeys answer;
        for (const std::string name : asked.at("usernames"))
            if (known.contains(name))
                answer.keys.push_back(published_identity(*known[name]));
        return HttpAnswer{.status = 200, .body = to_json(answer)};
    });
}

Identity FakeKeys::add(const std::string& username)
{
    auto people = people_->lock();
    // A new name gets a null entry here, which the next line reads as generation 1; a second call
    // for that name yields generation 2.
    auto& identity = (*people)[username];
    auto keys = generate_e2e_identity(identity ? identity->keys.published.generation + 1 : 1).value();
    // The user id depends on the name alone, so it survives a change of generation. Identities
    // handed out earlier keep their old keys, because the entry is replaced and not altered.
    identity = std::make_shared<const OwnIdentity>(
        OwnIdentity{username, std::move(keys), sha256(username).substr(0, user_id_size)});
    return identity;
}

Identity FakeKeys::give_to(Core& core, const std::string& username)
{
    if (!core.e2e)
        make_e2e(core);
    auto identity = add(username);
    // Identity and status change under one lock, so no holder of it sees a generation that belongs
    // to other keys.
    auto held = core.e2e->held.lock();
    held->identity = identity;
    held->status = {.state = "ready", .generation = identity->keys.published.generation};
    return identity;
}

ChannelEpoch FakeKeys::add_channel(const std::string& channel, const OwnIdentity& from,
                                   const OwnIdentity& reader, std::uint32_t epoch)
{
    ChannelEpoch place{channel, epoch, std::make_shared<const Secret>(crypto::random_secret().value())};
    auto wrapped = wrap_channel_key(from, reader.user_id, reader.keys.published.enc, place).value();
    service_.answer("GET /app/community/channels/" + channel + "/keys",
                    to_json(ChannelKeysWire{.epoch = epoch, .mine = {{epoch, wrapped, from.username}}}));
    return place;
}

E2eIdentity published_identity(const OwnIdentity& identity)
{
    auto uuid = hex_lower(identity.user_id);
    // The positions count the hyphens already put in, so they must stay in rising order: 32 digits
    // become 36 characters, grouped 8-4-4-4-12.
    for (std::size_t position : {8, 13, 18, 23})
        uuid.insert(position, "-");
    const auto& keys = identity.keys.published;
    return {uuid,
            identity.username,
            base64_encode(keys.enc),
            base64_encode(keys.sign),
            keys.generation,
            base64_encode(sign_identity_certificate(identity.keys, identity.user_id))};
}

PeerKeys accepted_keys(const OwnIdentity& identity)
{
    return {identity.username, pin_entry_for(identity.keys.published), identity.user_id, identity.user_id,
            identity.keys.published};
}

std::string direct_text(const OwnIdentity& from, const OwnIdentity& to, const MessagePayload& payload)
{
    return encode_direct_text(
        seal_direct_message(from, to.user_id, to.keys.published.enc, to_json(payload)).value());
}

std::string channel_text(const OwnIdentity& from, const ChannelEpoch& place, const MessagePayload& payload,
                         std::string_view kind)
{
    return seal_group_text(from, place, kind, to_json(payload)).value();
}

std::string remote_request_text(const OwnIdentity& account, std::string_view request)
{
    // The context is signed but not sent, so the verifier has to rebuild it. Its length goes
    // first, here 7 + 32 = 39, which fixes where the context ends and the request begins.
    auto context = "remote|" + hex_lower(account.user_id);
    auto signature = account.keys.signing_key.sign(
        joined("pexlo-signal-v1", big_endian(static_cast<std::uint32_t>(context.size())), context, request));
    return to_json(SignedText{.p = std::string(request), .s = base64_encode(signature)});
}

}
