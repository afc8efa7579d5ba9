// What a conversation costs beyond fetching it and opening each message. The service answers at once.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "base/yardstick.h"
#include "e2e/fake/fake_keys.h"
#include "social/social_fixture.h"

namespace pexlo {

namespace {

// The using lines make protected members of the fixture reachable from a plain function. TestBody
// is pure virtual in GoogleTest and needs a body before a Chat can be created directly.
struct Chat : SocialTest {
    using SocialTest::call, SocialTest::core, SocialTest::service;
    void TestBody() override {}
};

void chat_of_50_sealed_messages(benchmark::State& state)
{
    Chat chat;
    FakeKeys keys(*chat.service);
    auto me = keys.give_to(*chat.core, "sam"), kora = keys.add("kora");
    Conversation conversation{.with = {"kora", "Kora"}};
    // Every message is sealed by kora for sam, so sam's keys can open all 50.
    for (int i = 0; i < 50; ++i)
        conversation.items.push_back(
            {.with = "kora", .body = direct_text(*kora, *me, {.t = std::string(80, 'x')})});
    chat.service->answer("GET /app/messages/with/kora", to_json(conversation));

    constexpr int rounds = 30;
    auto peer = accepted_keys(*kora);
    // The bare cost is the same fetch and the same 50 openings without the command around them,
    // measured over 30 rounds.
    auto bare = processor_milliseconds([&] {
        for (int round = 0; round < rounds; ++round) {
            auto fetched = chat.core->api
                               ->fetch<Conversation>({.unauthorized = Unauthorized::SignsOut,
                                                      .path = "/app/messages/with/kora"})
                               .value();
            for (const auto& message : fetched.items)
                benchmark::DoNotOptimize(open_direct_text(me.get(), false, &peer, message.body).value());
        }
    });
    // One and a half times the bare cost of one round: 60 ms for 30 rounds would give a limit of
    // 3.00 ms. It is only shown as a label; the loop does not compare against it.
    state.SetLabel(fmt::format("limit {:.2f} ms", 1.5 * bare / rounds));

    // The run of x is in the answer only if messages were opened. Without this check, a command
    // that failed early would look fast.
    for (auto _ : state)
        if (!chat.call("messages_with", {{"username", "kora"}}).contains("xxxxxxxx"))
            state.SkipWithError("nothing was opened");
}
BENCHMARK(chat_of_50_sealed_messages)->Unit(benchmark::kMillisecond)->Iterations(30);

// The yardstick of an upload: see tests/bench/chat.mjs.
void chat_sealing_100_mib(benchmark::State& state)
{
    auto key = new_stream_key().value();
    // 100 << 20 is 104,857,600 bytes, filled before the loop so that the filling is not timed.
    std::string content(100 << 20, 'x');
    for (auto _ : state)
        benchmark::DoNotOptimize(seal_file_stream(key, content));
}
BENCHMARK(chat_sealing_100_mib)->Unit(benchmark::kMillisecond)->Iterations(3);

}

}
