// Secrets lie in the desktop's keyring (the Secret Service). Where none runs, as in a plain session or over
// ssh, or where it does not take them, they lie in a file of the program, encrypted with a key file beside
// it: other users cannot read either, and the file alone, in a backup say, gives nothing away.
#include "platform/secret_store.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <mutex>
#include <span>

#include <libsecret/secret.h>

#include "base/files.h"
#include "base/folder.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/record.h"
#include "base/text.h"
#include "crypto/crypto.h"
#include "platform/linux/services.h"
#include "platform/linux/session_bus.h"

namespace pexlo {

namespace {

// Calls may wait: the keyring asks the person to unlock it.
class Keyring {
public:
    explicit Keyring(const Path& folder);
    bool runs();
    Result<std::optional<Secret>> read(std::string_view name);
    bool takes_without_asking();
    bool write(std::string_view name, const Secret& secret);
    Result<> remove(std::string_view name);
    bool remove_unlocked(std::string_view name); // asks nobody; whether it had some, and has none left
    bool declined() const { return declined_; }

private:
    using Service = std::unique_ptr<SecretService, decltype([](auto* service) { g_object_unref(service); })>;
    using Items = std::unique_ptr<GList, void (*)(GList*)>;
    GHashTable* attributes_of(std::string_view name) const;
    std::optional<Items> find(std::string_view name, int how);
    void start_kde_wallet() const;
    std::optional<std::string> chosen() const;
    bool is_known_in(const char* keyrings) const;
    void stay_with_service() const;

    Service service_;
    std::string folder_;    // each data folder has entries of its own
    const Path wallets_;    // KDE's
    const Path choice_;     // on KDE, the name of the one that took our secrets
    bool declined_ = false; // the person cancelled the question
};

class SecretFile {
public:
    explicit SecretFile(const Path& folder)
        : file_(folder / "secrets.json"), key_file_(folder / "secrets.key")
    {}

    std::optional<Secret> read(const std::string& name);
    Result<> write(const std::string& name, const Secret& secret);
    Result<> remove(const std::string& name);
    bool holds_any()
    {
        return std::ranges::any_of(entries(), [](const auto& entry) { return !entry.second.empty(); });
    }
    std::vector<std::string> kept(); // the names of those that open

    // Those that were removed while the keyring was away: it may still have them.
    Result<> note_removed(const std::string& name);
    std::vector<std::string> removed();
    bool is_removed(const std::string& name) { return std::ranges::count(removed(), name) > 0; }
    Result<> forget_removed(const std::string& name) { return is_removed(name) ? remove(name) : Result<>(); }

private:
    // Base64 of the name's secret, sealed; empty for one that was removed.
    using Entries = std::map<std::string, std::string>;

    Entries entries();
    std::optional<Secret> key();

    const Path file_, key_file_;
};

class LinuxSecretStore final : public SecretStore {
public:
    explicit LinuxSecretStore(const Path& folder) : keyring_(folder), file_(SecretFile(folder)) {}

    // A secret lies in one of the two places: each write takes it out of the other. Only while the keyring
    // asks for its password it is in the file already.
    Result<std::optional<Secret>> read(std::string_view name) override
    {
        if (auto secret = file_.lock()->read(std::string(name)))
            return secret;
        std::unique_lock turn(turn_, std::try_to_lock);
        if (!turn) {
            if (file_.lock()->is_removed(std::string(name)))
                return std::nullopt; // whatever the keyring is being asked
            turn.lock();
        }
        bool runs = keyring_.runs();
        auto left_over = file_.lock()->removed();
        for (const auto& each : left_over)
            if (runs && keyring_.remove_unlocked(each))
                (void)file_.lock()->forget_removed(each);
        if (!runs || std::ranges::count(left_over, name))
            return std::nullopt;
        return keyring_.read(name);
    }

    Result<> write(std::string_view name, const Secret& secret) override
    {
        Wish wish = newest_wish(name);
        auto keep_in_file = [&] {
            return change_file(wish, [&](SecretFile& file) { return file.write(wish.name, secret); });
        };
        // The person may leave its question open until the PC goes off: this one, or that of an earlier call.
        std::unique_lock turn(turn_, std::try_to_lock);
        if (!turn) {
            (void)keep_in_file();
            turn.lock();
        }
        if (!is_newest(wish))
            return {};
        bool runs = keyring_.runs();
        if (runs && !keyring_.takes_without_asking())
            (void)keep_in_file();
        if (runs && keyring_.write(name, secret))
            return change_file(wish, [&](SecretFile& file) { return file.remove(wish.name); });
        log_info("{} is kept in an encrypted file: {}", name,
                 runs ? "the desktop's keyring did not take it" : "no keyring service runs in this session");
        return keep_in_file();
    }

    // Noted before the keyring asks, as in `write`: else what was removed is back after the PC went off.
    Result<> remove(std::string_view name) override
    {
        Wish wish = newest_wish(name);
        auto note = [&] {
            return change_file(wish, [&](SecretFile& file) { return file.note_removed(wish.name); });
        };
        auto removed = change_file(wish, [&](SecretFile& file) { return file.remove(wish.name); });
        std::unique_lock turn(turn_, std::try_to_lock);
        if (!turn) {
            (void)note();
            turn.lock();
        }
        if (!is_newest(wish))
            return removed;
        bool runs = keyring_.runs();
        if (runs && !keyring_.takes_without_asking())
            (void)note();
        auto from_keyring = runs ? keyring_.remove(name) : Result<>();
        if (!runs || !from_keyring)
            TRY(note());
        else
            TRY(file_.lock()->forget_removed(wish.name));
        TRY(from_keyring);
        return removed;
    }

    void forget_replaced() override
    {
        std::unique_lock turn(turn_, std::try_to_lock);
        auto kept = file_.lock()->kept();
        if (!turn || kept.empty() || !keyring_.runs())
            return;
        for (const auto& name : kept)
            keyring_.remove_unlocked(name);
    }

    bool makes_do_with_a_file() override { return file_.lock()->holds_any(); }

    bool stays_locked() override
    {
        std::scoped_lock turn(turn_);
        return keyring_.declined();
    }

private:
    // Calls come to the keyring in any order once its question is answered, also those that nobody waits for
    // any more. What was asked last of a name holds.
    struct Wish {
        std::string name;
        std::uint64_t number;
    };
    Wish newest_wish(std::string_view name)
    {
        auto file = file_.lock();
        return {std::string(name), ++wishes_[std::string(name)]};
    }
    bool is_newest(const Wish& wish)
    {
        auto file = file_.lock();
        return wishes_[wish.name] == wish.number;
    }
    template <class Change>
    Result<> change_file(const Wish& wish, Change&& change)
    {
        auto file = file_.lock();
        return wishes_[wish.name] == wish.number ? change(*file) : Result<>();
    }

    std::mutex turn_; // with the keyring, which may ask the person meanwhile
    Keyring keyring_;
    Guarded<SecretFile> file_;
    std::map<std::string, std::uint64_t> wishes_; // the last one's number, by name; guarded by `file_`
};

// ---------------------------------------------------------------------------------------------------------------

const SecretSchema schema = {
    "net.pexlo.desktop",
    // A keyring that has not been unlocked yet does not know which schema an item has.
    SECRET_SCHEMA_DONT_MATCH_NAME,
    {{"name", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"folder", SECRET_SCHEMA_ATTRIBUTE_STRING}},
    0,
    0,
    0,
    0,
    0,
    0,
    0,
    0};

// Whether the last call went well; its reason goes to the log.
class Outcome {
public:
    ~Outcome() { g_clear_error(&error_); }
    GError** error() { return &error_; }
    bool good(std::string_view what)
    {
        if (error_)
            log_warning("The keyring could not {}: {}", what, error_->message);
        return !error_;
    }

private:
    GError* error_ = nullptr;
};

// A service by a name of its own. The library itself knows only the one that has the name that all share,
// also where it is told another.
struct NamedService {
    SecretService parent;
};
struct NamedServiceClass {
    SecretServiceClass parent;
};
G_DEFINE_TYPE(NamedService, named_service, SECRET_TYPE_SERVICE)

GObject* construct_named_service(GType type, guint count, GObjectConstructParam* properties)
{
    auto* service = G_OBJECT_CLASS(named_service_parent_class)->constructor(type, count, properties);
    for (const auto& [property, value] : std::span(properties, count))
        if (std::string_view(property->name) == "g-name" && g_value_get_string(value))
            g_object_set_property(service, "g-name", value);
    return service;
}

void named_service_class_init(NamedServiceClass* type)
{
    G_OBJECT_CLASS(type)->constructor = construct_named_service;
}

void named_service_init(NamedService*) {}

// Null where it does not run, and cannot be started.
SecretService* connect_to_service(const char* name)
{
    g_autoptr(GError) failure = nullptr; // newer versions of the library crash without it
    return static_cast<SecretService*>(g_initable_new(named_service_get_type(), nullptr, &failure, "flags",
                                                      SECRET_SERVICE_OPEN_SESSION, "g-name", name, nullptr));
}

// Asks nobody to unlock anything.
bool has(SecretService* service, GHashTable* attributes)
{
    g_autoptr(GError) failure = nullptr;
    auto* items =
        secret_service_search_sync(service, &schema, attributes, SECRET_SEARCH_NONE, nullptr, &failure);
    bool any = items;
    g_list_free_full(items, g_object_unref);
    return any;
}

bool is_on_kde()
{
    const char* desktop = std::getenv("XDG_CURRENT_DESKTOP");
    return desktop && std::string_view(desktop).contains("KDE");
}

Keyring::Keyring(const Path& folder)
    : wallets_(folder.parent_path() / "kwalletd"), choice_(folder / "keyring")
{
    std::error_code failed;
    auto real = std::filesystem::weakly_canonical(folder, failed);
    folder_ = utf8_lossy((failed ? folder : real).string());
}

bool Keyring::runs()
{
    // Without an address the library would start a message bus of its own.
    const char* address = std::getenv("DBUS_SESSION_BUS_ADDRESS");
    const char* runtime = std::getenv("XDG_RUNTIME_DIR");
    std::error_code failed;
    if (!address && !(runtime && std::filesystem::exists(Path(runtime) / "bus", failed)))
        return false;
    service_.reset(); // it may have ended since
    if (auto choice = is_on_kde() ? chosen() : std::nullopt)
        service_.reset(connect_to_service(choice->c_str()));
    if (!service_) {
        start_kde_wallet();
        service_.reset(connect_to_service(nullptr));
    }
    if (!service_)
        return false;
    // Else the whole program ends with the message bus.
    g_dbus_connection_set_exit_on_close(g_dbus_proxy_get_connection(G_DBUS_PROXY(service_.get())), FALSE);
    return true;
}

GHashTable* Keyring::attributes_of(std::string_view name) const
{
    return secret_attributes_build(&schema, "name", std::string(name).c_str(), "folder", folder_.c_str(),
                                   nullptr);
}

// The message bus starts GNOME's keyring by the name that all share, but KDE's wallet only by its own. Where
// there is no wallet yet, starting it would only make the person set one up.
void Keyring::start_kde_wallet() const
{
    if (!is_on_kde() || folder_entries(wallets_).empty())
        return;
    constexpr int patience = 5000; // milliseconds
    if (auto bus = connect_to_session_bus())
        g_autoptr(GVariant) answer = g_dbus_connection_call_sync(
            bus.get(), "org.kde.kwalletd5", "/modules/kwalletd5", "org.kde.KWallet", "isEnabled", nullptr,
            nullptr, G_DBUS_CALL_FLAGS_NONE, patience, nullptr, nullptr);
}

// Whoever comes from another desktop has secrets already, and no choice was noted.
std::optional<std::string> Keyring::chosen() const
{
    if (auto noted = read_file(choice_))
        return noted;
    bool in_gnomes = is_known_in("keyrings");
    if (in_gnomes == is_known_in("kwalletd"))
        return std::nullopt;
    return in_gnomes ? "org.gnome.keyring" : "org.kde.kwalletd5";
}

// Their files are locked, but for what each secret is found by, or a digest of it.
bool Keyring::is_known_in(const char* keyrings) const
{
    g_autofree char* digest = g_compute_checksum_for_string(G_CHECKSUM_MD5, folder_.c_str(), -1);
    auto folder = wallets_.parent_path() / keyrings;
    return std::ranges::any_of(folder_entries(folder), [&](const FolderEntry& entry) {
        auto text = read_file(folder / entry.name).value_or("");
        return text.contains(digest) || text.contains(folder_);
    });
}

// On KDE, GNOME's keyring and KDE's wallet may both run, and the name that all share goes to whichever comes
// first in a session. The one that has our secrets is asked by its own name from then on.
void Keyring::stay_with_service() const
{
    // Another desktop has only one. But KDE shall not look on where there is nothing any more.
    if (!is_on_kde() && (!read_file(choice_) || is_known_in("kwalletd")))
        return;
    auto* bus = g_dbus_proxy_get_connection(G_DBUS_PROXY(service_.get()));
    auto is_called = [&](const char* name) {
        g_autoptr(GVariant) owner = g_dbus_connection_call_sync(
            bus, "org.freedesktop.DBus", "/", "org.freedesktop.DBus", "GetNameOwner",
            g_variant_new("(s)", name), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr);
        g_autofree char* ours = g_dbus_proxy_get_name_owner(G_DBUS_PROXY(service_.get()));
        const char* its = nullptr;
        if (owner)
            g_variant_get(owner, "(&s)", &its);
        return its && g_str_equal(its, ours ? ours : "");
    };
    std::string_view choice = "org.freedesktop.secrets";
    for (const auto* name : {"org.gnome.keyring", "org.kde.kwalletd5", "org.kde.secretservicecompat"})
        if (is_called(name))
            choice = name;
    if (read_file(choice_) != choice)
        (void)replace_file(choice_, choice);
}

// The person is asked to unlock what is found, but not again and again: after a cancelled question it stays
// locked, and without its secret, until the next start. None after a failure.
std::optional<Keyring::Items> Keyring::find(std::string_view name, int how)
{
    Outcome outcome;
    how |= SECRET_SEARCH_LOAD_SECRETS | (declined_ ? 0 : SECRET_SEARCH_UNLOCK);
    g_autoptr(GHashTable) attributes = attributes_of(name);
    auto* items = secret_service_search_sync(service_.get(), &schema, attributes,
                                             static_cast<SecretSearchFlags>(how), nullptr, outcome.error());
    if (!outcome.good("look for a secret"))
        return std::nullopt;
    declined_ = declined_ && !items;
    for (auto* item = items; item; item = item->next)
        declined_ = declined_ || secret_item_get_locked(SECRET_ITEM(item->data));
    return Items(items, [](GList* list) { g_list_free_full(list, g_object_unref); });
}

Result<std::optional<Secret>> Keyring::read(std::string_view name)
{
    auto items = find(name, SECRET_SEARCH_NONE);
    if (items && !*items)
        return std::nullopt;
    auto* value = items ? secret_item_get_secret(SECRET_ITEM((*items)->data)) : nullptr;
    if (!value)
        return said("The keyring did not give a secret. Unlock it and start Pexlo again.");
    gsize size = 0;
    const char* bytes = secret_value_get(value, &size);
    auto secret = Secret::copy_of({bytes, size});
    secret_value_unref(value); // wipes its own copy
    return secret;
}

// It asks for its password while it is locked, and for a new one where there is none yet.
bool Keyring::takes_without_asking()
{
    g_autoptr(GError) failure = nullptr;
    auto* collection = secret_collection_for_alias_sync(service_.get(), SECRET_COLLECTION_DEFAULT,
                                                        SECRET_COLLECTION_NONE, nullptr, &failure);
    bool open = collection && !secret_collection_get_locked(collection);
    g_clear_object(&collection);
    return open;
}

bool Keyring::write(std::string_view name, const Secret& secret)
{
    Outcome outcome;
    auto* value = secret_value_new(secret.reveal().data(), static_cast<gssize>(secret.size()), "text/plain");
    g_autoptr(GHashTable) attributes = attributes_of(name);
    secret_service_store_sync(service_.get(), &schema, attributes, SECRET_COLLECTION_DEFAULT,
                              fmt::format("Pexlo ({} of {})", name, folder_).c_str(), value, nullptr,
                              outcome.error());
    secret_value_unref(value);
    if (!outcome.good("keep a secret"))
        return false;
    stay_with_service();
    return true;
}

Result<> Keyring::remove(std::string_view name)
{
    auto items = find(name, SECRET_SEARCH_ALL);
    bool removed = items.has_value();
    for (auto* item = items ? items->get() : nullptr; item; item = item->next) {
        Outcome outcome;
        secret_item_delete_sync(SECRET_ITEM(item->data), nullptr, outcome.error());
        removed = outcome.good("remove a secret") && removed;
    }
    if (!removed)
        return said("The keyring did not remove a secret. Remove it in the system's settings for passwords.");
    return {};
}

bool Keyring::remove_unlocked(std::string_view name)
{
    Outcome outcome;
    g_autoptr(GHashTable) attributes = attributes_of(name);
    bool had_some = secret_service_clear_sync(service_.get(), &schema, attributes, nullptr, outcome.error());
    return outcome.good("remove a secret") && had_some && !has(service_.get(), attributes);
}

// ---------------------------------------------------------------------------------------------------------------

SecretFile::Entries SecretFile::entries()
{
    auto text = read_file(file_);
    if (!text)
        return {};
    auto entries = from_json<Entries>(std::string_view(*text));
    if (!entries)
        keep_as_bad(file_);
    return entries.value_or(Entries());
}

std::optional<Secret> SecretFile::key()
{
    auto bytes = read_file(key_file_);
    if (!bytes || bytes->size() != crypto::key_size)
        return std::nullopt;
    return Secret(std::move(*bytes));
}

std::optional<Secret> SecretFile::read(const std::string& name)
{
    auto all = entries();
    auto found = all.find(name);
    if (found == all.end() || found->second.empty())
        return std::nullopt;
    auto sealed = base64_decode(found->second);
    auto key = this->key();
    auto secret = sealed && key ? crypto::open_secret(*key, name, *sealed) : std::nullopt;
    if (!secret)
        log_warning("{} in {} does not open with its key", name, file_.filename().string());
    return secret;
}

Result<> SecretFile::write(const std::string& name, const Secret& secret)
{
    auto key = this->key();
    if (!key) {
        keep_as_bad(key_file_);
        key = TRY(crypto::random_secret());
        TRY(replace_file(key_file_, key->reveal()));
    }
    auto all = entries();
    all[name] = base64_encode(TRY(crypto::seal(*key, name, secret.reveal())));
    return replace_file(file_, to_json(all));
}

Result<> SecretFile::remove(const std::string& name)
{
    auto all = entries();
    if (all.erase(name) == 0)
        return {};
    if (replace_file(file_, to_json(all)))
        return {};
    // A full disk has no room for a second file. This one goes first then, even if the rest is lost with it.
    std::error_code failed;
    std::filesystem::remove(file_, failed);
    return replace_file(file_, to_json(all));
}

std::vector<std::string> SecretFile::kept()
{
    std::vector<std::string> names;
    for (const auto& [name, sealed] : entries())
        if (!sealed.empty() && read(name))
            names.push_back(name);
    return names;
}

Result<> SecretFile::note_removed(const std::string& name)
{
    auto all = entries();
    all[name].clear();
    return replace_file(file_, to_json(all));
}

std::vector<std::string> SecretFile::removed()
{
    std::vector<std::string> names;
    for (const auto& [name, sealed] : entries())
        if (sealed.empty())
            names.push_back(name);
    return names;
}

}

std::shared_ptr<SecretStore> linux_secret_store(const Path& folder)
{
    return std::make_shared<LinuxSecretStore>(folder);
}

}
