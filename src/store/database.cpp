/*
 * Carries out the wrapper's work against SQLite's C interface: it opens or replaces the file,
 * prepares statements, and moves values into and out of them. Values are bound before the first
 * step, and a found row is read through Row, which merely notes a column of the wrong type; the
 * templates in the header ask for that note afterwards and make it an error. Where SQLite reports
 * a failure, its own words go to the log and the caller gets one sentence fit for the user. A
 * Statement borrows the connection, so it has to be gone before its Database is.
 */
#include "store/database.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/log.h"

namespace pexlo {

namespace {

// SQLite's own words are for whoever looks into it.
std::unexpected<Error> failure(sqlite3* database)
{
    log_warning("The history: {}", database ? sqlite3_errmsg(database) : "out of memory");
    return said(
        "The history on this PC could not be read or written. Its disk may be full, or the file damaged.");
}

// SQLite gives its side files the rights of the database, so these are settled before it looks.
void keep_private(const Path& path)
{
    int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (file < 0)
        return; // SQLite says better what is wrong
    // The mode given to open() counts only for a file that it creates; this also narrows one that
    // was already there with wider rights.
    fchmod(file, 0600);
    ::close(file);
}

}

Result<Database> Database::open(const Path& path)
{
    std::error_code ignored;
    std::filesystem::create_directories(path.parent_path(), ignored);
    keep_private(path);

    sqlite3* opened = nullptr;
    // Its owner's lock keeps the threads apart.
    int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
    bool ok = sqlite3_open_v2(path.c_str(), &opened, flags, nullptr) == SQLITE_OK;
    // SQLite can hand over a handle even when opening fails, so it gets its owner before the
    // outcome is looked at. failure() still needs it for the message.
    Database database(path, opened);
    if (!ok)
        return failure(opened);
    sqlite3_busy_timeout(opened, 5000); // while an installer writes its choices
    // SQLite does not store foreign_keys in the file, so it is set at each opening. Without it,
    // deleting a game would leave its sessions behind.
    TRY(database.run_script(
        "PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON; "
        // What was deleted is overwritten.
        "PRAGMA secure_delete = ON"));
    return database;
}

Result<> Database::begin_anew()
{
    std::error_code kept, ignored;
    std::filesystem::remove(path_, kept);
    if (kept)
        return word(kept.message());
    // The connection is closed only once the file is gone, so a refusal above leaves it in use.
    // The side files must go before the new file is opened, for they belong to the old one.
    database_.reset();
    for (const auto* side_file : {"-wal", "-shm"})
        std::filesystem::remove(Path(path_) += side_file, ignored);
    *this = TRY(open(path_));
    return {};
}

Result<Statement> Database::prepare(std::string_view sql)
{
    sqlite3_stmt* statement = nullptr;
    // The length goes along because a string_view need not end in a zero. SQLite compiles just the
    // first statement of the text.
    if (sqlite3_prepare_v2(database_.get(), sql.data(), static_cast<int>(sql.size()), &statement, nullptr) !=
        SQLITE_OK)
        return failure(database_.get());
    return Statement(database_.get(), statement);
}

Result<> Database::run_script(const char* sql)
{
    if (sqlite3_exec(database_.get(), sql, nullptr, nullptr, nullptr) != SQLITE_OK)
        return failure(database_.get());
    return {};
}

void Database::close(sqlite3* database)
{
    sqlite3_close(database);
}

std::unexpected<Error> Database::wrong_column()
{
    return word("a column of the history holds a value of another type");
}

void Statement::finalize(sqlite3_stmt* statement)
{
    sqlite3_finalize(statement);
}

// SQLite refuses new values for a statement that is still among its rows, so start() calls this
// before it binds.
void Statement::reset()
{
    sqlite3_reset(statement_.get());
}

Result<bool> Statement::step()
{
    int outcome = sqlite3_step(statement_.get());
    if (outcome == SQLITE_ROW)
        return true;
    if (outcome == SQLITE_DONE)
        return false;
    return failure(database_);
}

// Counts the rows of the latest INSERT, UPDATE or DELETE on the connection. Other statements leave
// the former number standing, so it means something only right after one of these.
std::int64_t Statement::changes() const
{
    return sqlite3_changes64(database_);
}

// The caller's values outlive the run: start() is followed by its steps.
void Statement::bind(int position, std::string_view value)
{
    // No pointer would be bound as NULL.
    auto text = value.data() ? value : std::string_view("");
    sqlite3_bind_text64(statement_.get(), position, text.data(), text.size(), SQLITE_STATIC, SQLITE_UTF8);
}

void Statement::bind(int position, std::nullopt_t)
{
    sqlite3_bind_null(statement_.get(), position);
}

void Statement::bind_integer(int position, std::int64_t value)
{
    sqlite3_bind_int64(statement_.get(), position, value);
}

bool Row::is_null(int column) const
{
    return sqlite3_column_type(statement_, column) == SQLITE_NULL;
}

void Row::read(int column, std::string& to)
{
    // The type is asked first, since sqlite3_column_text would turn a number into text without
    // complaint.
    if (sqlite3_column_type(statement_, column) != SQLITE_TEXT) {
        failed_ = true;
        return;
    }
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    to.assign(text ? text : "",
              text ? static_cast<std::size_t>(sqlite3_column_bytes(statement_, column)) : 0);
}

void Row::read(int column, std::int64_t& to)
{
    if (sqlite3_column_type(statement_, column) != SQLITE_INTEGER)
        failed_ = true;
    else
        to = sqlite3_column_int64(statement_, column);
}

// A column of the wrong type leaves the number at 0: `to` becomes false, and the inner read has
// noted the failure.
void Row::read(int column, bool& to)
{
    std::int64_t number = 0;
    read(column, number);
    to = number != 0;
}

std::pair<std::string, std::string> read_texts(Row& row)
{
    std::pair<std::string, std::string> texts;
    row.into(texts.first, texts.second);
    return texts;
}

}
