/*
 * Plays Discord's part on a real local socket, against the loop that the program runs. The fixture
 * prepares an installed game that is being played, with the setting switched on; a test then
 * begins the loop, accepts its connection and answers by hand. The clock stands still, so a test
 * first waits until the loop sleeps on it and then moves it by the pause it wants to pass. Reads
 * without a time limit make the test wait for the loop's thread.
 */
#include "connection/discord.h"

#include "connection/connection_fixture.h"

namespace pexlo {

namespace {

constexpr auto ready = R"({"evt":"READY"})", taken = R"({"cmd":"SET_ACTIVITY"})";

std::string frame(char opcode, std::string payload)
{
    auto size = payload.size();
    // The length is written in its three lower bytes, enough for the 65537 that one test needs.
    return std::string{opcode,
                       0,
                       0,
                       0,
                       static_cast<char>(size),
                       static_cast<char>(size >> 8),
                       static_cast<char>(size >> 16),
                       0} +
           payload;
}

// The test is Discord, on a real socket.
class DiscordTest : public ConnectionTest {
protected:
    DiscordTest()
    {
        EXPECT_TRUE(core->store->replace_installed(
            {{.external_id = "1", .name = "Foo", .source = GameSource::Steam}}, 1));
        core->app->change_settings([](Settings& settings) { settings.discordPresence = true; });
        play("Foo");
    }

    void play(std::string name)
    {
        core->app->playing.set(NowPlaying{"STEAM:1", name, GameSource::Steam, "2026-01-01T00:00:00Z", {}});
    }
    void cover(std::string address)
    {
        EXPECT_TRUE(core->store->set_lookup("STEAM:1", GameCard{.slug = "foo", .coverUrl = address}, 1));
    }

    void say(std::string_view bytes) { EXPECT_TRUE(pexlo->write(bytes, Seconds(60))); }
    std::string read(std::size_t size)
    {
        std::string bytes;
        // A read may bring fewer bytes than were asked for, so it is repeated until the count is
        // reached.
        while (bytes.size() < size)
            bytes += pexlo->read(size - bytes.size(), std::nullopt).value();
        return bytes;
    }
    json hear(char opcode)
    {
        auto header = read(8);
        EXPECT_EQ(header[0], opcode);
        // Two bytes of the length are read, so this hears payloads of up to 65535 bytes.
        return read_json(
            read(static_cast<unsigned char>(header[4]) | static_cast<unsigned char>(header[5]) << 8));
    }
    void accept()
    {
        pexlo = listener->accept();
        // The handshake is checked but not answered: whether a "ready" or some trouble follows is
        // for the test to say.
        EXPECT_EQ(hear(0), json({{"v", 1}, {"client_id", "123"}}));
    }
    json activity(std::string answer = taken)
    {
        auto command = hear(1);
        // The answer goes out before the activity is returned, because the loop waits for it.
        say(frame(1, answer));
        return command["args"]["activity"];
    }
    bool hangs_up() { return !pexlo->read(1, std::nullopt); }

    // Listens under number 3, so the program has to get past 0, 1 and 2 first.
    std::unique_ptr<LocalListener> listener = *core->system.sockets->listen("discord-ipc-3");
    std::unique_ptr<LocalConnection> pexlo;
};

}

TEST_F(DiscordTest, ShowsTheGameUntilThePersonSaysNo)
{
    cover(" /covers/foo.png ");
    core->connection->discord->begin("123");
    accept();
    // Sent byte by byte, so frames have to be put together from pieces. The first is skipped as no
    // JSON, the second is a ping, the third completes the handshake.
    for (char byte : frame(1, "no JSON") + frame(3, "[7]") + frame(1, ready))
        say({&byte, 1});
    // The pong brings back the payload of the ping.
    EXPECT_EQ(hear(4), json::array({7}));
    EXPECT_EQ(activity(), read_json(R"({
        "type": 0, "name": "Foo with Pexlo", "details": "Playing Foo", "state": "with Pexlo", "instance": false,
        "timestamps": {"start": 1767225600},
        "assets": {"large_image": "https://service.test/covers/foo.png", "large_text": "Foo",
                   "small_image": "https://service.test/apple-touch-icon.png", "small_text": "Pexlo"}})"));

    // Nothing is sent twice, and an older Discord gets it without the name.
    pass(Seconds(4));
    // The loop has had its turn and sleeps again. Had it sent the same activity twice, it would
    // now be waiting for an answer.
    clock->await_sleepers(1);
    play(std::string(101, 'x'));
    cover("//elsewhere/foo.png");
    core->connection->recorder_running = true;
    pass(Seconds(4));
    // The first try still has the name and is refused; the second comes right after it, on the
    // same connection.
    EXPECT_TRUE(activity(R"({"cmd":"SET_ACTIVITY","evt":"ERROR"})").contains("name"));
    auto shown = activity();
    EXPECT_FALSE(shown.contains("name"));
    EXPECT_EQ(shown["details"], "Clipping " + std::string(97, 'x') + "...");
    EXPECT_EQ(shown["assets"]["large_image"], "https://service.test/apple-touch-icon.png");

    clock->await_sleepers(1);
    core->app->change_settings([](Settings& settings) { settings.discordPresence = false; });
    clock->await_sleepers(1);
    // The loop has seen the change but sleeps for the rest of the 4 seconds, so the socket is
    // still empty.
    EXPECT_EQ(pexlo->read(1, Milliseconds(0)), "") << "too soon after the last one";
    clock->advance(Seconds(4));
    EXPECT_EQ(activity(), nullptr);
    EXPECT_TRUE(hangs_up());
}

TEST_F(DiscordTest, TroubleCostsOnlyTheConnection)
{
    // In order: no answer to the handshake within 3 seconds, a header that announces one byte too
    // many, a close frame, a refused handshake, a hang-up right after a ping and "ready", and a
    // hang-up while a game is shown.
    const std::function<void()> troubles[] = {
        [&] { clock->advance(Seconds(3)); },
        [&] { say(frame(1, std::string(65537, ' ')).substr(0, 8)); },
        [&] { say(frame(2, "{}")); },
        [&] { say(frame(1, R"({"evt":"ERROR"})")); },
        [&] { say(frame(3, "{}") + frame(1, ready)), pexlo->close(); },
        [&] {
            say(frame(1, ready));
            activity();
            // The activity has been taken and the loop sleeps, so the hang-up is noticed by the
            // turn that comes 4 seconds later.
            clock->await_sleepers(1);
            pexlo->close();
            clock->advance(Seconds(4));
        },
    };
    core->connection->discord->begin("123");
    for (const auto& trouble : troubles) {
        accept();
        trouble();
        // Where the trouble closed the test's own end, there is no hang-up of the other side left
        // to read.
        EXPECT_TRUE(pexlo->has_ended() || hangs_up());
        // No new connection is tried before these 15 seconds are over, and the next round needs
        // one.
        pass(Seconds(15));
    }
    accept();
    say(frame(1, ready));
    EXPECT_EQ(activity()["details"], "Playing Foo");
}

TEST_F(DiscordTest, AGameThatIsKeptPrivateIsNotShown)
{
    ASSERT_TRUE(core->store->set_show_playing("STEAM:1", false));
    core->connection->discord->begin("123");
    clock->await_sleepers(1); // one that had connected would still wait for its answer
    ASSERT_TRUE(core->store->set_show_playing("STEAM:1", true));
    // With nothing to show the loop sleeps for an hour; the signal wakes it although the clock
    // stands still.
    core->app->playing_changed.emit();
    accept();
}

}
