/*
 * Finds, fetches and verifies a newer version, and starts it as the installer when this program
 * ends. check() asks the service, fetches what is newer and keeps the offer in ready_; install()
 * verifies it once more, names it in installer_ and asks the shell to exit; hand_over() then
 * starts it. The mutex checking_ keeps a check and an install apart, since both may delete files
 * in the updates folder.
 */
#include "setup/updates.h"

#include "api/download.h"
#include "base/folder.h"
#include "base/text.h"
#include "base/thread_name.h"
#include "base/time.h"
#include "base/version.h"
#include "core/app_state.h"
#include "crypto/trusted_keys.h"
#include "platform/installation.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t largest_update = 300 << 20;

// An error that already carries a sentence is passed on as it is; the others are told apart by
// their kind first and their status after that.
std::string sentence_for(const Error& error)
{
    if (error.kind() == Error::Kind::Said)
        return error.message();
    if (error.kind() == Error::Kind::Offline)
        return "Pexlo could not be reached. Check the connection.";
    if (error.status() == 413)
        return "The update is larger than any version of Pexlo, so it was not used.";
    return "The update could not be fetched. Try again later.";
}

std::unexpected<Error> not_signed()
{
    return said("The update does not carry Pexlo's signature, so it was not installed.");
}

// What would stop the installer is said while this version still runs.
Result<> check_place(const Installation& installation, const Path& update)
{
    auto folder = installation.existing_folder();
    if (!folder)
        return {};
    if (!installation.may_write(*folder))
        return said("The folder that Pexlo is installed in is protected, so it cannot be updated.");
    std::error_code no_size, no_disk;
    auto size = fs::file_size(update, no_size);
    // A failed file_size() gives the largest number there is, which would look like a full disk,
    // so the comparison counts only if both questions were answered.
    if (fs::space(*folder, no_disk).available < size && !no_size && !no_disk)
        return said("The disk is full. Make some room and try again.");
    return {};
}

}

Updates::Updates(Core& core) : core_(core), folder_(core.data_folder / "updates")
{
    core.app->update_check_wanted.listen([this] { core_.run([this] { check(); }); });
    // The last to listen: every other feature has saved what it had by then.
    core.ending.listen([this] {
        // The stop comes first, so that a request still under way can end while the installer is
        // being started.
        stop_.request_stop();
        hand_over();
    });
}

void Updates::check()
{
    // A second check does not queue behind a running one, and once an installer is chosen a check
    // must not take its file away.
    std::unique_lock alone(checking_, std::try_to_lock);
    if (!alone || installer_.copy())
        return;
    show({.state = UpdatePhase::Checking, .checkedAt = core_.app->update.copy().checkedAt});
    auto offer = newer_offer();
    auto now = unix_to_rfc3339_utc(core_.clock->unix_seconds());

    // What is ready stays so while the service offers the same, or cannot be asked.
    auto ready = ready_.copy();
    if (ready && (!offer ||
                  (*offer && (*offer)->version == ready->version && (*offer)->signature == ready->signature)))
        return show({.state = UpdatePhase::Ready, .version = ready->version, .checkedAt = now});

    if (!offer)
        return show({.state = UpdatePhase::Error, .checkedAt = now, .message = sentence_for(offer.error())});
    // The service answered and has nothing newer, so an update that was ready before is withdrawn
    // as well.
    if (!*offer) {
        discard();
        return show({.checkedAt = now});
    }

    const auto& version = (*offer)->version;
    // fetch() clears out other files before it downloads, so after a failure the former offer may
    // have lost its file and has to be forgotten too.
    if (auto fetched = fetch(**offer); !fetched) {
        discard();
        return show({UpdatePhase::Error, version, {}, now, sentence_for(fetched.error())});
    }
    ready_.set(*offer);
    show({.state = UpdatePhase::Ready, .version = version, .checkedAt = now});
}

Result<> Updates::install()
{
    // Asked without the lock first, so that with nothing ready the answer does not wait for a long
    // download. It is asked again under the lock, because a check may have dropped the offer
    // meanwhile.
    if (!ready_.copy())
        return said("There is no update to install.");
    std::scoped_lock alone(checking_); // a check may take the file away
    auto offer = ready_.copy();
    if (!offer)
        return said("There is no update to install.");
    // The file has lain on the disk since the check and may have changed.
    if (auto holds = verify(*offer); !holds) {
        discard();
        auto checked_at = core_.app->update.copy().checkedAt;
        show({UpdatePhase::Error, offer->version, {}, checked_at, holds.error().message()});
        return holds;
    }
    TRY(check_place(*core_.system.installation, file_of(*offer)));
    // check_signature() measures later offers against this file. If it cannot be written,
    // installer_ stays unset and the program runs on.
    TRY(replace_file(last_signature(), base64_decode(offer->signature).value_or("")));
    // Set before exit(), because hand_over() does nothing while this is empty.
    installer_.set(file_of(*offer));
    core_.shell.exit(0);
    return {};
}

Result<std::optional<Updates::Offer>> Updates::newer_offer()
{
    auto answer = TRY(core_.api->ask({.unauthorized = Unauthorized::IsRejected,
                                      .path = "/updates/latest.json",
                                      .most_bytes = 64 * 1024,
                                      .with_token = false,
                                      .stop = stop_.get_token()}));
    if (answer.status == 204)
        return std::nullopt;
    auto offer = from_json<Offer>(std::string_view(answer.body));
    auto version = offer ? parse_version(offer->version) : std::nullopt;
    // This also guards file_of(), which puts the version into a file name: "../1" does not parse
    // and ends here.
    if (!version)
        return said("Pexlo did not understand the answer about updates. Try again later.");
    if (*version <= parse_version(core_.version).value_or(Version()))
        return std::nullopt;
    // What runs already may call itself by a lower number than the offer does.
    auto key = crypto::update_key();
    if (key && key->signed_file(base64_decode(offer->signature).value_or(""),
                                core_.system.installation->running_program()))
        return std::nullopt;
    return *offer;
}

// One that an earlier run fetched is not fetched again.
Result<> Updates::fetch(const Offer& offer)
{
    // The signing time can be judged from the offer alone, so an old build is refused before
    // anything is deleted or downloaded.
    TRY(check_signature(offer));
    discard_all_but(file_of(offer));
    if (!verify(offer))
        TRY(download(offer));
    // In this order: asking for a file's libraries may run some of it.
    TRY(verify(offer));
    return core_.system.installation->make_runnable(file_of(offer));
}

Result<> Updates::download(const Offer& offer)
{
    if (!offer.url.starts_with("https://"))
        return said("The update is not offered over a secure connection, so it was not fetched.");
    std::error_code error;
    fs::create_directories(folder_, error);
    // The comma runs permissions() first and then tests the error that it left. A folder that is
    // not there fails here too.
    if (fs::permissions(folder_, fs::perms::owner_all, error), error)
        return said("Pexlo could not make a folder for the update. Check that the disk is not protected.");

    // Starts from the state on show, so that the time of the last check stays visible during the
    // download.
    auto state = core_.app->update.copy();
    state.state = UpdatePhase::Downloading;
    state.version = offer.version;
    state.progress = 0;
    show(state);
    auto on_progress = [&](std::uint64_t received, std::uint64_t announced) {
        // 75 of 300 bytes give 25 percent. With no announced size there is no share to work out,
        // and the division by zero is avoided.
        state.progress = announced ? std::optional(100.0 * received / announced) : std::nullopt;
        show(state);
    };
    return download_to(*core_.api,
                       {.from = offer.url,
                        .most_bytes = largest_update,
                        .on_progress = on_progress,
                        .stop = stop_.get_token()},
                       file_of(offer));
}

// What can be said before the file is there. An old build may have faults that were mended since.
Result<> Updates::check_signature(const Offer& offer) const
{
    auto key = TRY(crypto::update_key());
    auto time = key.signing_time(base64_decode(offer.signature).value_or(""));
    if (!time)
        return not_signed();
    // A number is never less than an empty optional, so without an earlier time to compare with
    // the offer passes. An equal time passes as well, which lets the same build be installed
    // again.
    if (*time < key.signing_time(read_file(last_signature()).value_or("")))
        return said("The update is older than the one that was installed last, so it was not used.");
    return {};
}

Result<> Updates::verify(const Offer& offer) const
{
    auto key = TRY(crypto::update_key());
    if (!key.signed_file(base64_decode(offer.signature).value_or(""), file_of(offer)))
        return not_signed();
    return {};
}

Path Updates::file_of(const Offer& offer) const
{
    return folder_ / ("pexlo-" + offer.version);
}

// Also what an earlier run left, such as the file that installed this version.
void Updates::discard_all_but(const Path& file)
{
    std::error_code ignored;
    // The last signature is spared even when `file` is empty, as in discard(); without it an older
    // build would be accepted again. While it is there the folder is not empty, so the remove()
    // below leaves it.
    for (const auto& entry : folder_entries(folder_))
        if (auto path = folder_ / entry.name; path != file && path != last_signature())
            fs::remove_all(path, ignored);
    fs::remove(folder_, ignored); // unless something stays in it
}

void Updates::discard()
{
    ready_.set(std::nullopt);
    discard_all_but({});
}

void Updates::show(UpdateState state)
{
    // The state is set before the event goes out, so whoever reads it on the event finds the new
    // one.
    core_.app->update.set(std::move(state));
    core_.emit(events::update_changed);
}

void Updates::hand_over()
{
    auto installer = installer_.copy();
    if (!installer)
        return;
    auto& installation = *core_.system.installation;
    auto own = arguments.copy();
    // The program's own arguments come after /ARGS, where parse_launch_mode() collects them for
    // the new version. With "--background" the line is /UPDATE /R /ARGS --background, and that
    // last one is dropped there.
    std::vector<std::string> line = {"/UPDATE", "/R", "/ARGS"};
    line.insert(line.end(), own.begin(), own.end());
    // If the installer does not start, this version is started again with its own arguments, so
    // that the user is not left without a program.
    if (!installation.start(*installer, line))
        (void)installation.start(installation.running_program(), own);
}

void make_updates(Core& core)
{
    core.updates = std::make_shared<Updates>(core);
}

void begin_updates(Core& core)
{
    core.run([&core] {
        name_thread("pexlo-updates");
        // The first wait is short and the later ones long, counted from the end of a check. The
        // loop ends when wait() gives false.
        for (auto wait = Seconds(20); core.clock->wait(wait); wait = Minutes(20))
            core.updates->check();
    });
}

void add_update_commands(Commands& commands)
{
    commands.add("update_check", [](Core& core) { core.updates->check(); });
    commands.add("update_install", [](Core& core) { return core.updates->install(); });
}

}
