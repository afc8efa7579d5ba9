/*
 * Checks the secret store of Linux through its public interface: first with no message bus in
 * sight, so that everything goes to the encrypted file, then against a real gnome-keyring-daemon
 * on a message bus of its own. A session object points the environment at a temporary folder and
 * drives the daemon with shell commands. The keyring tests share that one session and clear it
 * before each test. Taking the two bus variables away for the length of a block turns the same
 * store into one without a keyring, since it looks for the service anew at each call.
 */
#include "platform/secret_store.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/files.h"
#include "platform/linux/services.h"
#include "platform/linux/session_bus_fixture.h"

namespace pexlo {

namespace {

// A failed read and a missing secret both come out as "(none)". Where the difference matters, a
// test has to look at the result of `read` itself.
std::string read_text(SecretStore& store, std::string_view name)
{
    auto secret = store.read(name);
    return secret && *secret ? std::string((*secret)->reveal()) : "(none)";
}

std::string all_files(const Path& folder)
{
    std::string all;
    for (const auto& file : std::filesystem::recursive_directory_iterator(folder))
        if (file.is_regular_file())
            all += *read_file(file.path());
    return all;
}

// A message bus with a keyring of its own, as in a desktop session.
class DesktopSession {
public:
    // Takes away the keyring's files, the wallet's and the data folder, which also holds the noted
    // choice of a keyring. The daemon is replaced afterwards, since the former one was started on
    // the files that are now gone.
    void begin_anew()
    {
        for (const auto& kept : {folder_ / "keyrings", folder_ / "kwalletd", data_folder()})
            std::filesystem::remove_all(kept);
        start_keyring(Unlocked);
    }
    // Unlocked, as the system opens it for whoever types a password to sign in, or locked. There is no
    // display on which it could ask for the password.
    enum Keyring { Unlocked, Locked };
    // Returns only once the new daemon answers, so a test can use the store right after it.
    void start_keyring(Keyring keyring)
    {
        constexpr auto name = "org.gnome.keyring";
        // A message bus does not give a unique name twice, so another owner than this one proves
        // that the new daemon has taken over, not that the old one still answers.
        auto former = bus.owner_of(name);
        output(keyring == Unlocked
                   ? "printf secret | gnome-keyring-daemon --replace --unlock --components=secrets 2>&1"
                   : "gnome-keyring-daemon --replace --components=secrets 2>&1");
        // Whoever asked earlier would make the message bus start one more.
        for (std::string now; now.empty() || now == former;)
            now = bus.owner_of(name);
        // An error is printed as well, but without "object path", so the loop goes on until the
        // default alias can be read.
        while (!output("dbus-send --session --print-reply --dest=org.gnome.keyring /org/freedesktop/secrets "
                       "org.freedesktop.Secret.Service.ReadAlias string:default 2>&1")
                    .contains("object path"))
            ; // it has its name before its secrets
    }
    // It has to lie beside "keyrings" and "kwalletd": the store looks for both in the parent of
    // its data folder.
    Path data_folder() const { return folder_ / "net.pexlo.desktop"; }
    // Whether that makes the message bus start this program.
    bool starts(const std::string& name, const std::function<void()>& work)
    {
        auto started = folder_ / "started";
        EXPECT_TRUE(replace_file(folder_ / "dbus-1/services" / (name + ".service"),
                                 "[D-BUS Service]\nName=" + name + "\nExec=/bin/sh -c 'touch " +
                                     started.string() + "; exit 1'"));
        // An earlier call may have left the mark, which would count as a start.
        std::filesystem::remove(started);
        work();
        return std::filesystem::exists(started);
    }
    // New secrets go to one that is always open.
    void choose_open_keyring()
    {
        output("dbus-send --session --print-reply --dest=org.freedesktop.secrets /org/freedesktop/secrets "
               "org.freedesktop.Secret.Service.SetAlias string:default "
               "objpath:/org/freedesktop/secrets/collection/session 2>&1");
    }

private:
    // The order of these members matters: the folder and the variables must be there before the
    // bus starts, as it takes its service files from XDG_DATA_HOME, and they must outlast it at
    // the end.
    TemporaryFolder folder_;
    Variable home_{"HOME", folder_.path().c_str()}, data_{"XDG_DATA_HOME", folder_.path().c_str()};
    Variable runtime_{"XDG_RUNTIME_DIR", folder_.path().c_str()}, display_{"DISPLAY"};

public:
    SessionBus bus; // the keyring ends with it
};

// One session for all of them: the library stays with the first message bus that it met.
class KeyringTest : public testing::Test {
protected:
    static void SetUpTestSuite() { opened.emplace(); }
    // Ends the session here, not at the end of the program, so that tests of other suites get
    // their environment back.
    static void TearDownTestSuite() { opened.reset(); }
    KeyringTest() { session.begin_anew(); }

    static inline std::optional<DesktopSession> opened;
    DesktopSession& session = *opened;
};

}

TEST(SecretStore, WithoutAKeyringAFileKeepsSecretsEncrypted)
{
    Variable address("DBUS_SESSION_BUS_ADDRESS"), runtime("XDG_RUNTIME_DIR");
    TemporaryFolder folder;
    {
        // This store ends with the block, so the next one can only know what lies on the disk.
        auto store = linux_secret_store(folder.path());
        EXPECT_EQ(read_text(*store, "device-token"), "(none)");
        ASSERT_TRUE(store->write("device-token", Secret("first")));
        ASSERT_TRUE(store->write("device-token", Secret("a long and secret token")));
        ASSERT_TRUE(store->write("identity", Secret(std::string("\0\xff", 2))));
    }
    auto store = linux_secret_store(folder.path());
    EXPECT_EQ(read_text(*store, "device-token"), "a long and secret token");
    EXPECT_EQ(read_text(*store, "identity"), std::string("\0\xff", 2));
    EXPECT_THAT(all_files(folder.path()), testing::Not(testing::HasSubstr("secret token")));
    for (const auto& file : std::filesystem::directory_iterator(folder.path())) {
        struct stat facts;
        ASSERT_EQ(stat(file.path().c_str(), &facts), 0);
        EXPECT_EQ(facts.st_mode & 0777, 0600u) << file.path();
    }

    ASSERT_TRUE(store->remove("device-token"));
    // The first call left an empty entry as a note for the keyring. This one takes that out and
    // notes it again, and must succeed too.
    ASSERT_TRUE(store->remove("device-token"));
    EXPECT_EQ(read_text(*store, "device-token"), "(none)");
    EXPECT_EQ(read_text(*store, "identity"), std::string("\0\xff", 2));

    // Another key, as after a restored backup: what it does not open is gone, what comes next is kept.
    ASSERT_TRUE(replace_file(folder / "secrets.key", std::string(32, 'x')));
    EXPECT_EQ(read_text(*store, "identity"), "(none)");
    // Writing does not open the former entry, so one that no longer opens is simply replaced.
    ASSERT_TRUE(store->write("identity", Secret("new")));
    EXPECT_EQ(read_text(*store, "identity"), "new");
}

// As on a full disk, nothing can be written beside the file.
TEST(SecretStore, ARemovedSecretGoesAlsoWhereNothingCanBeWritten)
{
    Variable address("DBUS_SESSION_BUS_ADDRESS"), runtime("XDG_RUNTIME_DIR");
    TemporaryFolder folder;
    auto store = linux_secret_store(folder.path());
    for (const auto* name : {"device-token", "identity"})
        ASSERT_TRUE(store->write(name, Secret("secret")));
    std::filesystem::create_directory(folder / "secrets.json.tmp");
    // Replacing the file fails, so the file itself is deleted, and writing the rest anew fails as
    // well. Hence the error, though the secret is gone; "identity" is lost with it.
    EXPECT_FALSE(store->remove("device-token"));
    EXPECT_EQ(read_text(*store, "device-token"), "(none)");
}

TEST_F(KeyringTest, KeepsSecretsInTheDesktopsKeyring)
{
    TemporaryFolder folder;
    auto store = linux_secret_store(folder.path());
    {
        Variable address("DBUS_SESSION_BUS_ADDRESS"), runtime("XDG_RUNTIME_DIR");
        ASSERT_TRUE(store->write("device-token", Secret("from a session without a keyring")));
    }

    // The keyring runs now, but the file is read first and still has the secret. Only the next
    // write moves it.
    EXPECT_EQ(read_text(*store, "device-token"), "from a session without a keyring");
    ASSERT_TRUE(store->write("device-token", Secret("token")));
    EXPECT_EQ(read_text(*store, "device-token"), "token");
    EXPECT_EQ(*read_file(folder / "secrets.json"), "{}");

    {
        Variable address("DBUS_SESSION_BUS_ADDRESS"), runtime("XDG_RUNTIME_DIR");
        ASSERT_TRUE(store->remove("device-token"));
        EXPECT_FALSE(store->makes_do_with_a_file());
    }
    EXPECT_EQ(read_text(*store, "device-token"), "(none)"); // though the keyring had it still
    EXPECT_EQ(*read_file(folder / "secrets.json"), "{}");
    ASSERT_TRUE(store->write("device-token", Secret("token")));

    // Same keyring and same name of the secret: only the folder among the attributes keeps the two
    // stores apart.
    auto other = linux_secret_store(folder / "other");
    EXPECT_EQ(read_text(*other, "device-token"), "(none)");
    ASSERT_TRUE(other->write("device-token", Secret("of another data folder")));
    EXPECT_FALSE(std::filesystem::exists(folder / "other")) << "an open keyring needs no file";
    ASSERT_TRUE(other->remove("device-token"));
    EXPECT_EQ(read_text(*store, "device-token"), "token");

    session.start_keyring(DesktopSession::Locked);
    EXPECT_FALSE(store->read("device-token")); // not the same as one that is not there
    EXPECT_EQ(read_text(*other, "device-token"), "(none)");
    EXPECT_TRUE(store->stays_locked());
    // The keyring cannot delete what is locked, so the call fails, but leaves a note in the file.
    // The next store finds that note and answers without a question to anybody.
    EXPECT_FALSE(store->remove("device-token"));
    auto next_run = linux_secret_store(folder.path());
    EXPECT_EQ(read_text(*next_run, "device-token"), "(none)");
    EXPECT_FALSE(next_run->stays_locked()) << "nobody is asked to unlock what they have left";

    session.start_keyring(DesktopSession::Unlocked);
    // `find` meets an item that is no longer locked and so forgets the cancelled question.
    ASSERT_TRUE(store->remove("device-token"));
    EXPECT_EQ(read_text(*store, "device-token"), "(none)");

    ASSERT_TRUE(store->write("device-token", Secret("token")));
    {
        Variable address("DBUS_SESSION_BUS_ADDRESS"), runtime("XDG_RUNTIME_DIR");
        ASSERT_TRUE(store->remove("device-token"));
    }
    // Reading any name that is not in the file works through all the notes, so asking for
    // "identity" clears "device-token".
    EXPECT_EQ(read_text(*store, "identity"), "(none)");
    EXPECT_EQ(*read_file(folder / "secrets.json"), "{}") << "whoever comes next clears the keyring of it";

    ASSERT_TRUE(store->write("device-token", Secret("of somebody who has left")));
    {
        Variable address("DBUS_SESSION_BUS_ADDRESS"), runtime("XDG_RUNTIME_DIR");
        ASSERT_TRUE(store->write("device-token", Secret("token")));
    }
    session.start_keyring(DesktopSession::Locked);
    // The default is open now, while the old secret still lies in the locked keyring.
    session.choose_open_keyring();
    store->forget_replaced();
    EXPECT_FALSE(store->stays_locked()) << "nobody was asked";
    session.start_keyring(DesktopSession::Unlocked);
    store->forget_replaced();
    EXPECT_EQ(read_text(*store, "device-token"), "token");
    // With the file gone, a read shows what the keyring itself has: the old secret must not come
    // back.
    std::filesystem::remove(folder / "secrets.json");
    EXPECT_EQ(read_text(*store, "device-token"), "(none)");
}

// The bus would start another keyring in its place, and what the wallet has would be gone.
TEST_F(KeyringTest, StartsKdesWalletFirstUnlessAnotherKeyringHasTheSecrets)
{
    auto store = linux_secret_store(session.data_folder());
    auto starts_wallet = [&] {
        return session.starts("org.kde.kwalletd5", [&] { (void)store->read("device-token"); });
    };
    EXPECT_FALSE(starts_wallet());
    Variable desktop("XDG_CURRENT_DESKTOP", "KDE");
    EXPECT_FALSE(starts_wallet()) << "there is none yet";
    ASSERT_TRUE(replace_file(session.data_folder().parent_path() / "kwalletd/kdewallet.kwl", "KWALLET"));
    EXPECT_TRUE(starts_wallet());
    // On KDE a write notes the name of the keyring that took the secret. From then on that one is
    // asked first, and the wallet is not started while it answers, even if it is locked.
    ASSERT_TRUE(store->write("device-token", Secret("token")));
    session.start_keyring(DesktopSession::Locked);
    EXPECT_FALSE(starts_wallet());
}

TEST_F(KeyringTest, OnKdePexloStaysWithTheKeyringThatTookItsSecrets)
{
    // Two ways to the same keyring: after KDE its name was noted, after GNOME nothing was, and it
    // is recognised by the data folder's digest or path in its files.
    for (const auto* before : {"GNOME", "KDE"}) {
        session.begin_anew();
        Variable desktop("XDG_CURRENT_DESKTOP", before);
        ASSERT_TRUE(linux_secret_store(session.data_folder())->write("device-token", Secret("token")));
        desktop.set("KDE");
        // The wallet came first in the next session, and has the name that all share.
        auto wallet = session.bus.program_called("org.freedesktop.secrets");
        session.start_keyring(DesktopSession::Unlocked);
        auto store = linux_secret_store(session.data_folder());
        EXPECT_EQ(read_text(*store, "device-token"), "token") << before;
        ASSERT_TRUE(store->remove("device-token"));
        EXPECT_EQ(read_text(*store, "device-token"), "(none)");
    }
}

}
