/*
 * Tests the vault through its public calls, on real files in a test folder and with a clock that
 * moves only when told. Each test starts with the fixture's vault, open and without entries. Many
 * lock it and unlock it again, to compare what the file holds with what memory holds. Writes are
 * made to fail by blocking the name under which the new file is made. Where two threads must
 * overlap, costlier key settings make the derivation last long enough. The last test runs a
 * registered command and follows the clipboard.
 */
#include "vault/vault.h"

#include <future>

#include "platform/fake/fake_clipboard.h"
#include "vault/vault_fixture.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

const Secret other_password = Secret::copy_of("battery staple");

class VaultTest : public VaultFixture, public testing::Test {
protected:
    Path beside(std::string_view ending) { return Path(vault->file()) += ending; }
    // No write succeeds while a folder stands where the new file is made.
    void block_writes() { fs::create_directories(beside(".tmp") / "taken"); }
    // remove would fail here, because block_writes puts a folder inside.
    void allow_writes() { fs::remove_all(beside(".tmp")); }

    // A refused list looks like an empty one here, so a test that expects titles also fails on a
    // locked vault.
    std::vector<std::string> titles(std::string_view query = "")
    {
        std::vector<std::string> found;
        for (const auto& row : vault->list(query).value_or(std::vector<EntryRow>{}))
            found.push_back(row.title);
        return found;
    }
    // Locking first drops the entries in memory, so the titles that come back were read from the
    // file.
    std::vector<std::string> titles_on_disk(const Secret& password = master_password)
    {
        vault->lock();
        EXPECT_EQ(outcome(vault->unlock(password)), "ok");
        return titles();
    }
    // All of them are equal, which also tests that equal entries are not merged. Long notes make
    // the file big without many entries.
    static std::vector<EntryInput> many(std::size_t count, std::string_view notes = "")
    {
        std::vector<EntryInput> inputs;
        while (inputs.size() < count)
            inputs.push_back({.title = "many", .notes = Secret::copy_of(notes)});
        return inputs;
    }
};

}

TEST_F(VaultTest, CountsAMasterPasswordInCharactersAndKeepsTheVaultThatIsThere)
{
    EXPECT_EQ(outcome(vault->create(other_password)), "said:There is a vault already.");
    ASSERT_TRUE(vault->wipe());
    EXPECT_EQ(outcome(vault->unlock(master_password)), "said:There is no vault yet.");
    // Seven characters but 13 bytes in UTF-8, so a count of bytes would let it pass.
    EXPECT_EQ(outcome(vault->create(Secret::copy_of("пароль1"))),
              "said:The master password is at least 8 characters.");

    // Of two at once, the slower must not replace the vault of the quicker.
    Vault slow(vault->file(), clock, {16'384, 2, 1});
    // Both calls can find no vault and then spend their time on the key. Exactly one may succeed,
    // and its password must be the one that opens the file.
    auto first = std::async(std::launch::async, [&] { return slow.create(master_password); });
    auto second = slow.create(other_password);
    EXPECT_NE(first.get().has_value(), second.has_value());
    EXPECT_TRUE(slow.unlock(second ? other_password : master_password));
}

TEST_F(VaultTest, MakesAGuesserWaitLongerAndLonger)
{
    vault->lock();
    // Four wrong passwords cost nothing. The fifth brings a wait of 1 second, which doubles up to
    // 32 and then stops at 60 instead of 64.
    for (int seconds : {0, 0, 0, 0, 1, 2, 4, 8, 16, 32, 60, 60}) {
        ASSERT_EQ(outcome(vault->unlock(other_password)), "said:That is not the right password.");
        if (seconds == 0)
            continue;
        // The rest of the wait is rounded up: 0.7 seconds are told as 1, and 59.7 as 60. Even the
        // right password is refused meanwhile, and trying it does not lengthen the wait.
        clock->advance(Milliseconds(300));
        EXPECT_EQ(outcome(vault->unlock(master_password)),
                  fmt::format("said:Too many wrong passwords. Wait {} seconds.", seconds));
        clock->advance(Seconds(seconds) - Milliseconds(300));
    }
    EXPECT_TRUE(vault->unlock(master_password));
    // Success has set the count back, so one wrong password no longer brings a wait.
    EXPECT_FALSE(vault->unlock(other_password));
    EXPECT_TRUE(vault->unlock(master_password));
}

TEST_F(VaultTest, LocksWhenUnusedAndWhenTheMainWindowGoes)
{
    ASSERT_TRUE(vault->set_auto_lock(1));
    clock->advance(Seconds(59));
    ASSERT_TRUE(vault->list(""));
    // 118 seconds have passed in all, but only 59 since the list, which counted as a use. status
    // and glance must not count, or the next second would not complete the minute.
    clock->advance(Seconds(59));
    EXPECT_FALSE(vault->lock_if_idle());
    EXPECT_TRUE(vault->status().unlocked && vault->glance());
    clock->advance(Seconds(1));
    EXPECT_TRUE(vault->lock_if_idle());
    EXPECT_EQ(outcome(vault->list("")), "rejected:423");
    // A day has 1440 minutes, and one more is refused. The answer is 400 and not 423, although the
    // vault is locked by now.
    EXPECT_EQ(outcome(vault->set_auto_lock(1441)), "rejected:400");

    // Zero turns the idle lock off, so what locks the vault from here on is the main window alone,
    // not the one for filling in.
    ASSERT_TRUE(vault->unlock(master_password) && vault->set_auto_lock(0));
    clock->advance(Hours(100));
    EXPECT_FALSE(vault->lock_if_idle());
    core.windows->happened.emit({WindowEvent::Kind::Destroyed, "vault-fill"});
    EXPECT_TRUE(vault->status().unlocked);
    core.windows->happened.emit({WindowEvent::Kind::Destroyed, "main"});
    EXPECT_FALSE(vault->status().unlocked);

    ASSERT_TRUE(vault->unlock(master_password) && shell.open({.label = "main"}));
    // Closing a main window that is kept alive has to lock the vault too.
    core.windows->keep_main_alive(true);
    core.shell.find("main")->close();
    EXPECT_FALSE(vault->status().unlocked);
}

TEST_F(VaultTest, IsLockedForWhoeverComesFirstAfterASleep)
{
    auto id = save({{"title", "Mail"}});
    // Nothing calls lock_if_idle here, as when a computer wakes and a page asks before any timer
    // has run. Each use has to notice by itself that the time is over. note_use is followed by a
    // list, since it must not bring an expired vault back to life.
    const std::function<std::string()> uses[] = {
        [&] { return outcome(vault->list("")); },
        [&] { return outcome(vault->entry(id)); },
        [&] { return outcome(vault->save_entry({.title = "new"})); },
        [&] { return outcome(vault->glance()); },
        [&] { return vault->note_use(), outcome(vault->list("")); },
        [&] { return outcome(vault->change_password(master_password, master_password)); },
        [&] { return vault->status().unlocked ? "ok" : "rejected:423"; },
    };
    int told = 0;
    vault->locked_itself.listen([&] { ++told; });
    for (const auto& use : uses) {
        ASSERT_TRUE(vault->unlock(master_password));
        EXPECT_EQ(use(), "ok");
        // No limit was set, so this relies on the default being no longer than five minutes.
        clock->advance(Minutes(5));
        EXPECT_EQ(use(), "rejected:423") << &use - uses;
    }
    // The signal comes once for each expiry, seven in all.
    EXPECT_EQ(told, std::ssize(uses));
}

TEST_F(VaultTest, OutOfReachItIsNeitherLostNorReplaced)
{
    constexpr auto sentence =
        "said:Pexlo cannot get at the vault. Check that its folder is there and belongs to you.";
    auto folder = vault->file().parent_path(), away = pc.folders->root / "away";
    // The first link points to itself, so looking it up fails with an error. The second points to
    // nothing, which alone would look like a missing vault. Both must give the same sentence.
    for (const auto& led_to : {folder, pc.folders->root / "a disk that is away"}) {
        fs::rename(folder, away);
        fs::create_symlink(led_to, folder);
        EXPECT_EQ(outcome(vault->save_entry({.title = "meanwhile"})), sentence);
        Vault next_start(vault->file(), clock, cheap_costs);
        // What cannot be reached counts as existing, so it is not taken for a first start.
        EXPECT_TRUE(next_start.status().exists);
        EXPECT_EQ(outcome(next_start.create(master_password)), sentence);
        EXPECT_EQ(outcome(next_start.unlock(master_password)), sentence);
        EXPECT_EQ(outcome(next_start.wipe()), sentence);

        // Removes the link itself. The real folder waits under its other name.
        fs::remove(folder);
        fs::rename(away, folder);
        save({{"title", "then"}});
        // The entry whose save failed was kept in memory, and the next successful write took it
        // along.
        EXPECT_THAT(titles_on_disk(), ElementsAre("meanwhile", "then"));
        ASSERT_TRUE(vault->delete_entry(vault->list("meanwhile")->front().id));
        ASSERT_TRUE(vault->delete_entry(vault->list("then")->front().id));
    }
}

TEST_F(VaultTest, AFailedWriteKeepsALoginButNeitherANewPasswordNorThePhoneSwitch)
{
    save({{"title", "before"}});
    auto file = read_file(vault->file()), older = read_file(beside(".bak"));
    block_writes();
    EXPECT_FALSE(vault->save_entry({.title = "meanwhile"}));
    EXPECT_FALSE(vault->save_entry({.title = "by id"}));
    EXPECT_FALSE(vault->import(many(2)));
    // An entry of this title is already on the disk, so this one is meant as a second and must
    // stay.
    EXPECT_FALSE(vault->save_entry({.title = "before"}));
    EXPECT_FALSE(vault->change_password(master_password, other_password));
    EXPECT_FALSE(vault->set_phone_copy(true));
    EXPECT_EQ(read_file(vault->file()), file);
    EXPECT_EQ(read_file(beside(".bak")), older);

    // Tried again, they are no second ones, also after something else was saved; equal ones that were meant
    // all stay.
    EXPECT_FALSE(vault->save_entry({.title = "meanwhile"}));
    EXPECT_FALSE(vault->save_entry({.title = "by id"}));
    allow_writes();
    save({{"title", "then"}});
    // The failed attempts left no version in between: .bak is the file from before them.
    EXPECT_EQ(read_file(beside(".bak")), file);
    // Entries that were tried again must still be recognised after the vault was locked and
    // opened.
    vault->lock();
    ASSERT_TRUE(vault->unlock(master_password));
    EXPECT_EQ(vault->import(many(2)), 2u);
    save({{"title", "meanwhile"}});
    // Saving under its id settles the earlier attempt, so the next save without an id makes a
    // second entry.
    save({{"title", "by id"}, {"id", vault->list("by id")->front().id}});
    save({{"title", "by id"}});
    EXPECT_THAT(titles_on_disk(),
                ElementsAre("before", "before", "by id", "by id", "many", "many", "meanwhile", "then"));
    EXPECT_FALSE(vault->copied_to_phone());
}

TEST_F(VaultTest, LeavesNothingThatAnOldPasswordOpens)
{
    // Counts whatever lies in the vault's folder, so a forgotten copy shows under any name.
    auto files = [&] { return std::distance(fs::directory_iterator(vault->file().parent_path()), {}); };
    save({{"title", "kept"}});
    EXPECT_EQ(outcome(vault->change_password(other_password, other_password)),
              "said:That is not the right current password.");
    ASSERT_TRUE(vault->change_password(master_password, other_password));
    // The .bak from the save before could still be opened with the old password, so it has to be
    // gone.
    EXPECT_EQ(files(), 1);
    save({{"title", "later"}});
    EXPECT_THAT(titles_on_disk(other_password), ElementsAre("kept", "later"));
    EXPECT_FALSE(vault->unlock(master_password));

    ASSERT_TRUE(create_file(beside(".tmp"), "left by a crash"));
    ASSERT_TRUE(vault->wipe());
    EXPECT_EQ(files(), 0);
}

TEST_F(VaultTest, KeepsAVaultThatItDidNotWrite)
{
    // Another PC's, that a synchronised folder brings while this one is open.
    save({{"title", "here"}});
    Vault elsewhere(pc.folders->root / "elsewhere.pxvt", clock, cheap_costs);
    ASSERT_TRUE(elsewhere.create(master_password) && elsewhere.save_entry({.title = "there"}));
    auto theirs = *read_file(elsewhere.file());
    ASSERT_TRUE(replace_file(vault->file(), theirs));
    // This write sets their file aside as .kept before it fails. The next one must see that it is
    // kept already and make no .kept2.
    block_writes();
    EXPECT_FALSE(vault->save_entry({.title = "no room"}));
    allow_writes();
    save({{"title", "later"}});
    save({{"title", "last"}});
    // The entries in memory win. Those of the other vault are not merged in, but stay in .kept.
    EXPECT_THAT(titles_on_disk(), ElementsAre("here", "last", "later", "no room"));
    EXPECT_EQ(read_file(beside(".kept")), theirs);

    // The vault has vanished, and its older version holds what it had.
    auto older = read_file(beside(".bak"));
    vault->lock();
    fs::remove(vault->file());
    // With the vault gone, .bak counts as its latest version. As .kept is taken, it becomes
    // .kept2, and neither the next save nor wiping touches it.
    ASSERT_TRUE(vault->create(other_password));
    save({{"title", "new"}});
    ASSERT_TRUE(vault->wipe());
    EXPECT_EQ(read_file(beside(".kept2")), older);
    EXPECT_EQ(read_file(beside(".kept")), theirs);
    EXPECT_FALSE(fs::exists(beside(".kept3")));
}

TEST_F(VaultTest, WhatIsSavedOrWipedDuringAnUnlockingStaysSo)
{
    Vault slow(pc.folders->root / "slow.pxvt", clock, {16'384, 2, 1});
    ASSERT_TRUE(slow.create(master_password));
    auto unlocking = std::async(std::launch::async, [&] { return slow.unlock(master_password); });
    std::size_t saved = 0;
    // The unlocking may have read the file before some of these saves. It must not put that older
    // content over them, so the number of entries has to match the saves that succeeded.
    while (unlocking.wait_for(Seconds(0)) != std::future_status::ready)
        saved += slow.save_entry({.title = "meanwhile"}).has_value();
    EXPECT_TRUE(unlocking.get());
    EXPECT_EQ(slow.status().entries, saved);

    unlocking = std::async(std::launch::async, [&] { return slow.unlock(master_password); });
    EXPECT_TRUE(slow.wipe());
    // Either call may finish first, so the result of the unlocking is not checked, only that the
    // vault ends up locked.
    unlocking.wait();
    EXPECT_FALSE(slow.status().unlocked);
}

TEST_F(VaultTest, CleansWhatIsSavedButLeavesThePasswordAsTyped)
{
    auto id = save({{"title", "  Ma\x01il  "},
                    {"username", " me\u0085 "},
                    {"password", " \tx" + std::string(1500, 'p')},
                    {"notes", "one\r\n\ttwo"},
                    {"folder", std::string(39, 'f') + "üü"}});
    // Control characters go, but a line break in notes stays. Only the title loses its outer
    // blanks. A password keeps its tab and is cut at 1024 characters, here 3 + 1021. A folder is
    // cut at 40 characters, so the first ü stays whole although it takes two bytes.
    auto entry = *vault->entry(id);
    EXPECT_EQ(entry.title, "Mail");
    EXPECT_EQ(entry.username, " me ");
    EXPECT_EQ(entry.password.reveal(), " \tx" + std::string(1021, 'p'));
    EXPECT_EQ(entry.notes.reveal(), "one\ntwo");
    EXPECT_EQ(entry.folder, std::string(39, 'f') + "ü");

    // Otherwise the hour that sets the times apart would lock the vault.
    ASSERT_TRUE(vault->set_auto_lock(0));
    clock->advance(Hours(1));
    // The same password again moves updatedAt but not passwordChangedAt.
    save({{"id", id}, {"title", "Mail"}, {"password", entry.password}});
    EXPECT_EQ(vault->entry(id)->passwordChangedAt, entry.createdAt);
    EXPECT_NE(vault->entry(id)->updatedAt, entry.createdAt);
    save({{"id", id}, {"title", "Mail"}, {"password", "another"}});
    EXPECT_NE(vault->entry(id)->passwordChangedAt, entry.createdAt);

    EXPECT_EQ(outcome(vault->save_entry({.title = " \x01 "})), "said:Give it a name.");
    EXPECT_EQ(outcome(vault->save_entry({.id = "unknown", .title = "x"})), "rejected:404");
    EXPECT_THAT(outcome(vault->save_entry({.title = "x", .totp = Secret(std::string(601, 'A'))})),
                testing::StartsWith("said:That two-factor secret is not one"));
    EXPECT_TRUE(vault->delete_entry(id));
    EXPECT_EQ(outcome(vault->delete_entry(id)), "rejected:404");
    EXPECT_THAT(titles_on_disk(), testing::IsEmpty());
}

TEST_F(VaultTest, ListsFavouritesFirstAndSearchesWithoutCase)
{
    save({{"title", "bank"}, {"folder", "ärzte"}});
    save({{"title", "Zoo"}, {"favorite", true}, {"notes", "Ärzte"}});
    save({{"title", "Bank"}});
    save({{"title", "Alps"}});
    // A query of blanks lists everything. bank and Bank are equal without case and stand in the
    // order they were saved.
    EXPECT_THAT(titles("  "), ElementsAre("Zoo", "Alps", "bank", "Bank"));
    // Case is ignored beyond ASCII too. Zoo has the word in its notes, which are not searched.
    EXPECT_THAT(titles(" ÄRZTE "), ElementsAre("bank"));
}

TEST_F(VaultTest, ImportsInOneWriteWhatItCanUse)
{
    auto before = vault->changes();
    // The first has a blank title and is named after its address, the second has nothing to be
    // named by and is left out, and the third loses its foreign id. Unusable two-factor secrets
    // are dropped without losing their entries.
    auto taken = vault->import(*from_json<std::vector<EntryInput>>(
        json{{{"title", " "}, {"url", "shop.example"}, {"totp", "not base32!"}},
             {{"title", ""}, {"password", "nameless"}},
             {{"title", "Mail"}, {"id", "from elsewhere"}, {"totp", std::string(601, 'A')}}}));
    EXPECT_EQ(taken, 2u);
    EXPECT_EQ(vault->changes(), before + 1);
    EXPECT_THAT(titles_on_disk(), ElementsAre("Mail", "shop.example"));
    EXPECT_THAT(*vault->list(""), testing::Each(testing::Field(&EntryRow::hasTotp, false)));
}

TEST_F(VaultTest, NeverGrowsBeyondWhatItCanReadAgain)
{
    auto id = save({{"title", "first"}});
    auto file = read_file(vault->file());
    // 34,000,000 bytes of notes exceed the 33,554,432 that a file may have. Nothing of such an
    // import stays.
    EXPECT_EQ(outcome(vault->import(many(3400, std::string(10'000, 'n')))), "said:The vault is full.");
    EXPECT_THAT(titles(), ElementsAre("first"));
    EXPECT_EQ(read_file(vault->file()), file);

    // With the first entry this would be 20,001. Here the vault fills up to 20,000 and still says
    // that it is full. Editing remains possible, as it adds no entry.
    EXPECT_EQ(outcome(vault->import(many(20'000))), "said:The vault is full.");
    EXPECT_EQ(vault->status().entries, 20'000u);
    EXPECT_EQ(outcome(vault->save_entry({.title = "one more"})), "said:The vault is full.");
    EXPECT_TRUE(vault->save_entry({.id = id, .title = "edited"}));
}

class CopyTest : public VaultFixture, public testing::Test {
protected:
    CopyTest() : VaultFixture([](Platform& system) { system.clipboard = std::make_shared<FakeClipboard>(); })
    {
        add_vault_commands(commands);
    }
    void copy_password(const std::string& id, int waiting)
    {
        ParsedJson arguments = {{"id", id}, {"field", "password"}};
        EXPECT_TRUE(commands.find("vault_copy")->run({"vault_copy", core, nullptr, arguments}));
        // The clearing waits on another thread. Were the clock moved before it sleeps, its time
        // would start too late.
        clock->await_sleepers(waiting);
    }

    // The cast holds because the constructor puts a FakeClipboard into the system before core is
    // made.
    FakeClipboard& clipboard = static_cast<FakeClipboard&>(*core.system.clipboard);
    Commands commands;
};

TEST_F(CopyTest, APasswordThatIsCopiedAgainStaysForItsWholeTime)
{
    auto id = save({{"title", "Mail"}, {"password", "hunter2"}});
    copy_password(id, 1);
    clock->advance(Seconds(15));
    clock->await_sleepers(1);
    copy_password(id, 2);
    // The first copy's 20 seconds end after 5 more, and must not clear what the second put there.
    // The second's end at 5 + 14 + 1.
    for (auto passed : {5, 14}) {
        clock->advance(Seconds(passed));
        clock->await_sleepers(1);
        EXPECT_EQ(clipboard.content.copy(), "hunter2");
    }
    clock->advance(Seconds(1));
    while (!clipboard.content.copy().empty())
        std::this_thread::yield();
}

}
