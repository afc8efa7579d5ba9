/*
 * Runs the add-on commands end to end against a fake service and a fake shell, with packages
 * really signed in a temporary folder. A test lays a package down with `offer`, puts its entry
 * into a catalogue with `list` or `install`, runs commands through `call` as a page would, and
 * looks at the result through `served`, the registry and the recorded requests. `have` skips the
 * service and installs directly. `enabled_in_the_end` destroys the core, so whatever still needs
 * it has to come before.
 */
#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "base/digest.h"
#include "base/text.h"
#include "core/commands.h"
#include "modules/modules.h"
#include "shell/fake/fake_shell.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// The packages are signed by the minisign tool.
class ModuleCommands : public testing::Test {
protected:
    ModuleCommands()
    {
        // Creates `core->modules`, which `have`, `served` and the commands use.
        make_modules(*core);
        add_module_commands(commands);
        // `-W` makes keys without a password, so that minisign does not stop to ask for one. The
        // second pair signs just as properly, but the program is never given its public key.
        minisign("-G -W -p key.pub -s key");
        minisign("-G -W -p other.pub -s other");
        // The 1 overwrites what an earlier test left in the environment, such as the value that
        // the refusal test sets at its end.
        setenv("PEXLO_UPDATE_KEY", read_file(folder / "key.pub")->c_str(), 1);
    }

    void minisign(const std::string& arguments)
    {
        // The arguments name their files relative to the folder, hence the `cd`; if that fails,
        // the whole command does. The output is thrown away, so a failure shows the arguments
        // only.
        auto command = "cd '" + folder.path().string() + "' && minisign " + arguments + " >/dev/null 2>&1";
        // ASSERT needs a function that returns void, which neither the constructor nor `offer` is.
        // A failure ends this function only, and the caller goes on.
        ASSERT_EQ(std::system(command.c_str()), 0) << arguments;
    }

    static json package(const std::string& id, const std::string& version)
    {
        // The page's content is the version itself, so `served` tells which version is in place:
        // "1.0.0" or "2.0.0".
        return {{"format", 1},
                {"id", id},
                {"version", version},
                {"name", id},
                {"files", {{"index.js", base64_encode(version)}}}};
    }

    // Lays the package down at the service, and gives its entry.
    json offer(const std::string& id, const std::string& version, json changes = json::object(),
               std::string key = "key")
    {
        // `changes` go into the package before it is signed but not into the entry below. That
        // gives a package with a proper signature that contradicts its entry.
        auto content = package(id, version);
        // Replaces whole top-level values: a changed "files" drops index.js and is not merged with
        // it.
        content.update(changes);
        auto bytes = write_json(content), file = id + "-" + version + ".pmod";
        EXPECT_TRUE(replace_file(folder / "package", bytes));
        minisign("-S -m package -s " + key);
        // The same bytes lie at the public and at the staff's address, so the list that names the
        // entry decides which one is asked.
        for (std::string path : {"GET /modules/files/", "GET /app/modules/staff/files/"})
            service->answer(path + file, bytes);
        // Size and hash are taken from the bytes as they were signed, so a changed package fails
        // for its change and not for these.
        return {{"id", id},
                {"name", id},
                {"description", "About"},
                {"version", version},
                {"size", bytes.size()},
                {"sha256", hex_lower(sha256(bytes))},
                {"file", file},
                {"signature", base64_encode(*read_file(folder / "package.minisig"))}};
    }
    void list(const std::string& request, const std::vector<json>& entries)
    {
        service->answer(request, write_json({{"modules", entries}}));
    }
    std::string install(const json& entry)
    {
        // The command is given the id alone. Everything else about the package has to come from
        // this catalogue, which holds just the one entry.
        list("GET /modules/catalog.json", {entry});
        return call("module_install", {{"id", entry["id"]}});
    }
    void have(const std::string& id, const std::string& version, bool staff = false)
    {
        // Goes past the download and its checks, so no signature is needed, and the shell hears no
        // "modules:changed" from it.
        ASSERT_TRUE(core->modules->keep(id, {.version = version, .name = id, .staff = staff},
                                        write_json(package(id, version))));
    }

    // What the page gets: JSON, or the text of the failure.
    std::string call(std::string_view command, json arguments = json::object())
    {
        // The arguments go through text and back, so the command sees what parsing a page's
        // message would give.
        auto parsed = *parse_json(write_json(arguments));
        auto answer = commands.find(command)->run({command, *core, nullptr, parsed});
        // A success stays raw JSON, "null" where there is nothing to tell. A failure is a JSON
        // string, and reading it takes the quotes off: "rejected:400".
        return answer ? *answer : read_json(answer.error()).get<std::string>();
    }
    std::string served(std::string path)
    {
        auto content = serve_module_scheme(*core, {.path = std::move(path)});
        return content ? content->bytes : "nothing";
    }
    // Once the program has ended, and with it what commands left running.
    std::vector<std::string> enabled_in_the_end()
    {
        // `core` is null from here on, so `call`, `have` and `served` must not follow. A test that
        // looks at the registry afterwards reads the folder anew.
        core.reset();
        std::vector<std::string> requests;
        for (const auto& asked : service->take_all())
            if (asked.request.starts_with("PUT"))
                requests.push_back(asked.request);
        return requests;
    }

    // The members are built in this order: the core is given the shell and the folder, and the
    // service is made from the core. They go in reverse, so the folder outlasts the core that
    // writes to it.
    TemporaryFolder folder;
    FakeShell shell;
    std::unique_ptr<Core> core =
        std::make_unique<Core>(shell, Platform(), std::make_shared<ManualClock>(), "1.2.3", folder.path());
    std::shared_ptr<FakeHttp> service = make_fake_api(*core);
    Commands commands;
};

// Falsifies an entry after the signing, while the package at the service stays as it is. The entry
// is a copy, so one good entry serves for many cases.
json with(json entry, const json& changes)
{
    entry.update(changes);
    return entry;
}

}

TEST_F(ModuleCommands, InstallsServesAndRemovesButKeepsTheData)
{
    std::vector<std::string> news;
    // Hears the signal of `Modules` itself, which `keep` and `remove` both send with the id. That
    // is why "vault" is expected twice below.
    core->modules->changed.listen([&](std::string_view id) { news.emplace_back(id); });
    // Written before the add-on is there. It has to outlast both the installation and the removal.
    ASSERT_TRUE(replace_file(core->module_data_folder("vault") / "vault.pxvt", "passwords"));

    EXPECT_EQ(install(offer("vault", "1.0.0")), "null");
    EXPECT_EQ(shell.count("modules:changed"), 1);
    EXPECT_EQ(shell.count("module:progress"), 1);
    // The public file is fetched without any header, so nothing about the account goes along. The
    // staff's files are expected to have some.
    EXPECT_TRUE(service->await("GET /modules/files/vault-1.0.0.pmod").http.headers.empty());
    // A second `Modules` reads the folder afresh, which shows that the registry reached the disk
    // and not just the memory.
    EXPECT_EQ(Modules(folder / "modules").snapshot().at("vault").version, "1.0.0");
    EXPECT_EQ(served("/vault/index.js"), "1.0.0");
    // The first two have no second slash, index.css is not in the package, and ".." and "Vault"
    // are no module ids.
    for (auto path : {"", "/vault", "/vault/index.css", "/../modules/vault/index.js", "/Vault/index.js"})
        EXPECT_EQ(served(path), "nothing") << path;

    // Refused for its form, and the installed vault is still there for the next line to remove.
    EXPECT_EQ(call("module_remove", {{"id", "../vault"}}), "rejected:400");
    EXPECT_EQ(call("module_remove", {{"id", "vault"}}), "null");
    EXPECT_EQ(served("/vault/index.js"), "nothing");
    EXPECT_TRUE(Modules(folder / "modules").snapshot().empty());
    EXPECT_FALSE(read_file(folder / "modules/vault.pmod"));
    EXPECT_EQ(read_file(core->module_data_folder("vault") / "vault.pxvt"), "passwords");
    EXPECT_THAT(news, ElementsAre("vault", "vault"));
}

TEST_F(ModuleCommands, TheAccountLearnsOfWhatIsAddedButNotOfAVault)
{
    EXPECT_EQ(install(offer("vault", "1.0.0")), "null");
    EXPECT_EQ(install(offer("notes", "1.0.0")), "null");
    call("module_installed");
    call("module_catalog");
    auto told = enabled_in_the_end();
    // `Each` also holds for an empty list, so the next line is needed to show that the account was
    // told at all.
    EXPECT_THAT(told, testing::Each(std::string("PUT /app/modules/notes")));
    EXPECT_FALSE(told.empty());
}

TEST_F(ModuleCommands, WhateverIsWrongTheInstalledVersionStands)
{
    have("notes", "1.0.0");
    // After each refusal the old version must stand in three places: what pages are served, the
    // registry in memory and the one on disk. `served` asks for the same file again and again,
    // which makes `Modules::file` reopen the package, so the .pmod itself is checked too.
    auto expect_refused = [&](const json& entry, const std::string& words) {
        auto answer = install(entry);
        EXPECT_THAT(answer, StartsWith("said:"));
        EXPECT_THAT(answer, HasSubstr(words));
        EXPECT_EQ(served("/notes/index.js"), "1.0.0") << words;
        EXPECT_EQ(core->modules->snapshot().at("notes").version, "1.0.0") << words;
        EXPECT_EQ(Modules(folder / "modules").snapshot().at("notes").version, "1.0.0") << words;
    };
    // In this group the entry is truthful about the bytes and the package is at fault. All but the
    // first are signed with the right key, so a good signature alone does not get a package in.
    expect_refused(offer("notes", "2.0.0", json::object(), "other"), "signature");
    expect_refused(offer("notes", "2.0.0", {{"id", "vault"}}), "another add-on");
    expect_refused(offer("notes", "2.0.0", {{"version", "0.9.0"}}), "another version");
    expect_refused(offer("notes", "2.0.0", {{"format", 2}}), "cannot read");
    expect_refused(offer("notes", "0.9.9"), "older");
    expect_refused(offer("notes", "2.0.0", {{"files", {{"index.css", ""}}}}), "no page");

    // A genuine signature by the right key, but for the bytes of 3.0.0.
    auto of_other_bytes = offer("notes", "3.0.0")["signature"];
    // Lays proper bytes down again under the name that the cases above used. From here on it is
    // the entry that lies, or the disk that fails.
    auto good = offer("notes", "2.0.0");
    expect_refused(with(good, {{"signature", of_other_bytes}}), "signature");
    expect_refused(with(good, {{"signature", "?"}}), "signature");
    expect_refused(with(good, {{"sha256", std::string(64, '0')}}), "not the file");
    expect_refused(with(good, {{"sha256", ""}}), "not the file");
    for (int wrong : {-1, 1})
        expect_refused(with(good, {{"size", good["size"].get<int>() + wrong}}), "size");
    // One byte more than 64 MiB, which is 67108864. It is called faulty, unlike a size that is
    // merely off by one.
    expect_refused(with(good, {{"size", (64 << 20) + 1}}), "faulty");
    expect_refused(with(good, {{"file", "../../app/account"}}), "faulty");
    // The file is named after the version just as `offer` does it, so agreeing with each other
    // does not help a version that contains a path.
    expect_refused(with(good, {{"version", "2/../x"}, {"file", "notes-2/../x.pmod"}}), "faulty");
    // The program is 1.2.3. Compared as numbers 1.10.0 is newer, since 10 is more than 2; compared
    // as text it would pass for older.
    expect_refused(with(good, {{"minApp", "1.10.0"}}), "newer Pexlo");
    // The entry is well formed, but nothing was laid down at the service under this name.
    expect_refused(with(good, {{"version", "4.0.0"}, {"file", "notes-4.0.0.pmod"}}), "did not hand it out");
    for (auto file : {"modules/notes.pmod.tmp", "modules/installed.json.tmp"}) {
        // Writing to /dev/full fails for want of space. The links take the names under which
        // `keep` first writes the package and the registry, so each round lets one of the two run
        // into a full disk.
        std::filesystem::create_symlink("/dev/full", folder / file);
        expect_refused(good, "The disk is full.");
    }
    EXPECT_EQ(shell.count("modules:changed"), 0);
    // The program's own version is enough for `minApp`. That this succeeds also shows that the
    // failed attempts left nothing in the way.
    EXPECT_EQ(install(with(good, {{"minApp", "1.2.3"}})), "null");
    EXPECT_EQ(served("/notes/index.js"), "2.0.0");

    setenv("PEXLO_UPDATE_KEY", "", 1);
    // Empties the record, so that the check below sees just what this last attempt asked for:
    // nothing, not even the catalogue.
    service->take_all();
    EXPECT_THAT(install(good), StartsWith("said:This copy of Pexlo has no key"));
    EXPECT_TRUE(service->take_all().empty());
}

TEST_F(ModuleCommands, TheCatalogueSaysWhatIsHereAndTheAccountLearnsOfIt)
{
    // Against the catalogue's 1.10.0 this is an update only if the parts are compared as numbers.
    // For clips the catalogue is behind, 1.0.0 to 2.0.0, and offers none.
    have("notes", "1.9.0");
    have("clips", "2.0.0");
    have("older", "1.0.0");
    have("admin", "1.0.0", true);
    list("GET /modules/catalog.json", {offer("notes", "1.10.0"), offer("clips", "1.0.0"),
                                       with(offer("vault", "1.0.0"), {{"minApp", "2.0.0"}})});
    // The account already has clips and vault. So vault, which is not installed here, shows as
    // "elsewhere", and clips need not be told.
    list("GET /app/modules", {{{"id", "clips"}}, {{"id", "vault"}}});

    std::vector<std::string> rows;
    auto views = from_json<std::vector<ModuleView>>(call("module_catalog")).value();
    for (const auto& row : views)
        rows.push_back(row.id + " " + row.installed.value_or("-") + (row.update ? " update" : "") +
                       (row.compatible ? "" : " incompatible") + (row.elsewhere ? " elsewhere" : ""));
    // The catalogue's entries come first and in its order; what is installed but not listed there
    // follows.
    EXPECT_THAT(rows, ElementsAre("notes 1.9.0 update", "clips 2.0.0", "vault - incompatible elsewhere",
                                  "admin 1.0.0", "older 1.0.0"));
    // clips is known already and admin came from the staff, so neither is reported.
    EXPECT_THAT(enabled_in_the_end(), ElementsAre("PUT /app/modules/notes", "PUT /app/modules/older"));
}

TEST_F(ModuleCommands, ListingChecksTheStaffsAndTellsTheAccountOnceARun)
{
    have("notes", "1.0.0");
    have("admin", "1.0.0", true);
    // A list that arrives and is empty, which is what takes admin away. A failed answer would not.
    list("GET /app/modules/staff", {});
    // Refusals of requests that no person asked for. They must not sign anybody out, and the
    // second listing must not send the PUT again.
    for (auto request : {"GET /app/modules", "PUT /app/modules/notes"})
        service->answer(request, "", 401);
    call("module_installed");
    call("module_installed");
    EXPECT_THAT(enabled_in_the_end(), ElementsAre("PUT /app/modules/notes"));
    EXPECT_EQ(shell.count("app:changed"), 0) << "nobody was signed out";
    // The core is gone by now, so the folder is read anew.
    EXPECT_FALSE(Modules(folder / "modules").is_installed("admin"));
}

TEST_F(ModuleCommands, TheStaffsGoWithTheRoleOrTheAccountButNotWithTheConnection)
{
    have("notes", "1.0.0");
    have("audit", "1.0.0", true);
    list("GET /modules/catalog.json", {});
    // Neither status brings a list, so the staff's add-on stays installed.
    for (int status : {403, 503}) {
        service->answer("GET /app/modules/staff", "", status);
        EXPECT_THAT(call("module_catalog"), HasSubstr("audit"));
    }

    // The new list names admin alone, so audit goes while admin is installed.
    list("GET /app/modules/staff", {offer("admin", "1.0.0")});
    EXPECT_EQ(call("module_install", {{"id", "admin"}}), "null");
    EXPECT_FALSE(service->await("GET /app/modules/staff/files/admin-1.0.0.pmod").http.headers.empty());
    EXPECT_FALSE(core->modules->is_installed("audit"));

    // Clears the events so far, so that the count below covers the signing out only.
    shell.take_events();
    core->sign_out(SignOut::ByPerson);
    // By the second time no staff add-on is left to remove, so no second event may follow.
    core->sign_out(SignOut::ByPerson);
    EXPECT_EQ(shell.count("modules:changed"), 1);
    EXPECT_FALSE(read_file(folder / "modules/admin.pmod"));
    EXPECT_THAT(core->modules->snapshot(), ElementsAre(testing::Key("notes")));
}

TEST_F(ModuleCommands, RequestsReachOnlyTheModulesOwnPaths)
{
    auto ask = [&](std::string path, std::string method = "GET", std::string module = "wishlist") {
        return call("module_api", {{"module", module}, {"method", method}, {"path", path}});
    };
    // Each path leaves /app/wishlist or could be read as doing so: a longer name with the same
    // beginning, a missing slash, dot segments and empty ones, encoded dots and separators, a
    // fragment, a line break, a letter outside ASCII, another host.
    for (auto path :
         {"/app/account", "/app/wishlists", "app/wishlist", "/app/wishlist/../account", "/app/wishlist//x",
          "/app/wishlist/%2E%2e/account", "/app/wishlist/a%2Fb", "/app/wishlist/a%5cb", "/app/wishlist/a\\b",
          "/app/wishlist#", "/app/wishlist/a\r\nb", "/app/wishlist?q=é", "https://example.test/app/wishlist"})
        EXPECT_EQ(ask(path), "rejected:400") << path;
    // Methods are matched by case and against a fixed set.
    EXPECT_EQ(ask("/app/wishlist", "get"), "rejected:400");
    EXPECT_EQ(ask("/app/wishlist", "TRACE"), "rejected:400");
    // 404 and not 400: the path fits the module, but no such add-on is installed. wishlist needs
    // no installing, as `Modules::require` lets it through.
    EXPECT_EQ(ask("/app/account", "GET", "account"), "rejected:404");
    EXPECT_TRUE(service->take_all().empty());

    service->answer("GET /app/wishlist", R"({"items":[]})");
    // Dots and encoded slashes are refused in the path only; behind the question mark they are
    // plain data.
    EXPECT_EQ(ask("/app/wishlist?from=/../%2f"), R"({"items":[]})");
    service->answer("PUT /app/wishlist/games/x", R"({"message":"No."})", 409);
    // The service's own message comes back as the failure's text, and the body reaches the service
    // as JSON.
    EXPECT_EQ(call("module_api", {{"module", "wishlist"},
                                  {"method", "PUT"},
                                  {"path", "/app/wishlist/games/x"},
                                  {"body", {{"cents", 5}}}}),
              "said:No.");
    EXPECT_EQ(service->await("PUT /app/wishlist/games/x").http.body, R"({"cents":5})");
}

}
