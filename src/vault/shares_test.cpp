/*
 * Tests incoming shares against a fake service and made-up key owners: which problem a bad
 * envelope shows in the list, and that a share is deleted only once its login is saved. The
 * fixture plays sam, who receives; tests seal envelopes with envelope(), put them in the service's
 * answer with let_wait() and then call the share functions.
 */
#include "vault/shares.h"

#include "e2e/fake/fake_keys.h"
#include "store/store.h"
#include "vault/vault_fixture.h"

namespace pexlo {

namespace {

// Has the form of a UUID because deleting refuses anything else. All waiting shares carry it, so
// accepting by this id takes the first of them.
constexpr auto share_id = "0a9f3c52-7d1e-4b6a-9c0d-5e8f7a6b4c3d";

class SharesTest : public VaultFixture, public testing::Test {
protected:
    // The store is made before sam gets keys, and the service agrees to the deletion unless a test
    // sets another answer.
    SharesTest()
    {
        EXPECT_TRUE(make_store(core));
        me = keys.give_to(core, "sam");
        service->answer(std::string("DELETE /app/vault/shares/") + share_id, "", 204);
    }

    // A login from Kora, but for what `changes` says.
    static std::string envelope(const OwnIdentity& from, const OwnIdentity& to,
                                const json& changes = json::object())
    {
        // "SAM" in capitals makes every share that opens also show that case does not matter in
        // names.
        json body = {{"kind", "pexlo-vault-share-v1"},
                     {"from", "kora"},
                     {"to", "SAM"},
                     {"at", ""},
                     {"entry", {{"title", "Mail"}, {"password", "hunter2"}}}};
        // Replaces whole top-level values: a changed "entry" with only a title has no password
        // left.
        body.update(changes);
        return base64_encode(*seal_direct_message(from, to.user_id, to.keys.published.enc, write_json(body)));
    }

    // The blank display name makes the user name stand in for it. Calling this again replaces the
    // answer of the service.
    void let_wait(const std::vector<std::pair<std::string, std::string>>& senders_and_envelopes)
    {
        auto incoming = json::array();
        for (const auto& [from, sealed] : senders_and_envelopes)
            incoming.push_back({{"id", share_id},
                                {"from", {{"username", from}, {"displayName", " "}}},
                                {"createdAt", ""},
                                {"expiresAt", ""},
                                {"envelope", sealed}});
        service->answer("GET /app/vault/shares", write_json({{"incoming", incoming}}));
    }

    // The order matters: members are made from top to bottom, the keys need the service, and kora
    // and mallory need the keys.
    std::shared_ptr<FakeHttp> service = make_fake_api(core);
    FakeKeys keys{*service};
    Identity me, kora = keys.add("kora"), mallory = keys.add("mallory");
};

}

TEST_F(SharesTest, AShareThatDoesNotOpenCostsItsRow)
{
    // One flipped bit leaves the parties readable, so this gets as far as the signature. Cut
    // short, the same bytes count as damaged.
    auto tampered = *base64_decode(envelope(*kora, *me));
    tampered[200] ^= 1;
    auto earlier = keys.add("ben");
    // Ben's first keys must be known here before he gets new ones, or there would be no change to
    // notice.
    ASSERT_TRUE(fetch_peer_keys(core, "ben"));
    auto ben = keys.add("ben");
    // Sam gets new keys as well, and what is sealed for the earlier ones must ask for a new share
    // instead of showing as damaged.
    auto before = me;
    me = keys.give_to(core, "sam");

    // Sender as the service names it, envelope, and how the problem begins; the last one opens.
    // The share listed under mallory is truly signed by mallory, but its body still names kora, so
    // only the comparison of names catches it.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"kora", "not base64", "It is damaged."},
        {"kora", base64_encode(tampered.substr(0, 257)), "It is damaged."},
        {"kora", envelope(*kora, *mallory), "It is not for you."},
        {"kora", envelope(*kora, *before), "It is sealed for other keys of yours."},
        {"gone", envelope(*kora, *me), "gone has no encryption keys any more."},
        {"ben", envelope(*ben, *me, {{"from", "ben"}}), "ben's encryption keys have changed."},
        {"kora", envelope(*mallory, *me), "It does not come from kora."},
        {"kora", base64_encode(tampered), "It is not signed by kora's keys."},
        {"mallory", envelope(*mallory, *me), "It is damaged."},
        {"kora", envelope(*kora, *me, {{"to", "mallory"}}), "It is damaged."},
        {"kora", envelope(*kora, *me, {{"kind", "a chat message"}}), "It is damaged."},
        {"kora", envelope(*kora, *me, {{"entry", {{"title", " "}}}}), "It is damaged."},
        {"kora", envelope(*kora, *me), "opens"},
    };
    std::vector<std::pair<std::string, std::string>> waiting;
    for (const auto& [from, sealed, problem] : cases)
        waiting.emplace_back(from, sealed);
    let_wait(waiting);

    auto view = list_shares(core);
    // As many rows as shares: one that does not open must not drop out or stop the others.
    ASSERT_EQ(view.value().incoming.size(), std::size(cases));
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        const auto& row = view->incoming[i];
        EXPECT_THAT(row.problem.value_or("opens"), testing::StartsWith(std::get<2>(cases[i]))) << i;
        EXPECT_EQ(row.hasPassword, !row.problem) << i;
    }
    // The password of the share that opens must not reach the page through the list.
    EXPECT_FALSE(to_json(*view).contains("hunter2"));
}

TEST_F(SharesTest, AShareStaysAtTheServiceUntilItIsInTheVault)
{
    auto deleted = [&] {
        return std::ranges::any_of(service->take_all(),
                                   [](const auto& asked) { return asked.request.starts_with("DELETE"); });
    };
    let_wait({{"kora", envelope(*kora, *me)}});
    EXPECT_EQ(outcome(accept_share(core, "another")), "said:It is not there any more.");
    // The share opens, but saving needs an open vault. It fails with 423, and no deletion may have
    // been asked for by then.
    vault->lock();
    EXPECT_EQ(outcome(accept_share(core, share_id)), "rejected:423");
    EXPECT_EQ(outcome(forget_share(core, "../copy")), "rejected:400");
    EXPECT_FALSE(deleted());

    ASSERT_TRUE(vault->unlock(master_password));
    auto entry = vault->entry(accept_share(core, share_id).value()).value();
    EXPECT_EQ(entry.password.reveal(), "hunter2");
    // The time of receipt equals createdAt, because save_entry() uses one `now` for both.
    EXPECT_EQ(entry.sharedFrom, (SentBy{"kora", "kora", entry.createdAt}));
    EXPECT_TRUE(deleted());

    // Whom it was sent to has taken it.
    ASSERT_TRUE(vault->record_share_sent(entry.id, {.id = share_id}));
    // With 404 the share is gone at the service, and the record without a sender's name may go
    // too.
    service->answer(std::string("DELETE /app/vault/shares/") + share_id, "", 404);
    EXPECT_EQ(outcome(forget_share(core, share_id)), "ok");
    EXPECT_TRUE(vault->entry(entry.id)->sharedWith.empty());
    // Without a profile nobody could be told apart from "somebody else", and the 404 would be
    // taken as enough.
    core.app->profile.set(Profile{.username = "sam"});
    ASSERT_TRUE(vault->record_share_sent(entry.id, {.id = share_id, .by = "somebody else"}));
    EXPECT_NE(outcome(forget_share(core, share_id)), "ok") << "the friend may still take it";
}

}
