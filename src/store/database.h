// One SQLite database. Values are always bound to a statement, never written into its text.
#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/files.h"
#include "base/result.h"

struct sqlite3;
struct sqlite3_stmt;

namespace pexlo {

// The columns of one found row. A column of another type than its variable makes the whole query fail.
class Row {
public:
    explicit Row(sqlite3_stmt* statement) : statement_(statement) {}

    // Reads the columns in their order.
    template <class... Columns>
    void into(Columns&... columns)
    {
        int position = 0;
        (read(position++, columns), ...);
    }
    bool failed() const { return failed_; }

private:
    void read(int column, std::string& to);
    void read(int column, std::int64_t& to);
    void read(int column, bool& to);
    template <class T>
    void read(int column, std::optional<T>& to)
    {
        to.reset();
        if (!is_null(column))
            read(column, to.emplace());
    }
    bool is_null(int column) const;

    sqlite3_stmt* statement_;
    bool failed_ = false;
};

// How `Database::all` reads rows of two texts.
std::pair<std::string, std::string> read_texts(Row& row);

// A prepared statement, for running it more than once.
class Statement {
public:
    Statement(sqlite3* database, sqlite3_stmt* statement)
        : database_(database), statement_(statement, finalize)
    {}

    // Binds the values to ?1, ?2, … and runs; gives the number of rows that it changed.
    template <class... Values>
    Result<std::int64_t> run(const Values&... values)
    {
        start(values...);
        bool row = TRY(step());
        while (row)
            row = TRY(step());
        return changes();
    }

    template <class... Values>
    void start(const Values&... values)
    {
        reset();
        int position = 0;
        (bind(++position, values), ...);
    }
    Result<bool> step(); // whether there is a row
    Row row() const { return Row(statement_.get()); }

private:
    static void finalize(sqlite3_stmt* statement);
    void reset();
    std::int64_t changes() const;

    void bind(int position, std::string_view value);
    void bind(int position, std::nullopt_t);
    void bind_integer(int position, std::int64_t value);
    template <std::integral T>
    void bind(int position, T value)
    {
        bind_integer(position, static_cast<std::int64_t>(value));
    }
    template <class T>
    void bind(int position, const std::optional<T>& value)
    {
        if (value)
            bind(position, *value);
        else
            bind(position, std::nullopt);
    }

    sqlite3* database_;
    std::unique_ptr<sqlite3_stmt, void (*)(sqlite3_stmt*)> statement_;
};

class Database {
public:
    // Makes the file and its folder when they are missing. Only the user may read it.
    static Result<Database> open(const Path& path);
    // Deletes the file and makes an empty one in its place, which a full disk has room for. Where the old one
    // cannot be deleted, it stays in use.
    Result<> begin_anew();

    Result<Statement> prepare(std::string_view sql);
    // Several statements that take no values.
    Result<> run_script(const char* sql);

    template <class... Values>
    Result<std::int64_t> run(std::string_view sql, const Values&... values)
    {
        auto statement = TRY(prepare(sql));
        return statement.run(values...);
    }

    // Shows every row to `read`.
    template <class Read, class... Values>
    Result<> each(std::string_view sql, Read read, const Values&... values)
    {
        auto statement = TRY(prepare(sql));
        statement.start(values...);
        while (TRY(statement.step())) {
            auto row = statement.row();
            read(row);
            if (row.failed())
                return wrong_column();
        }
        return {};
    }

    // Every row, as `read` makes it from a Row.
    template <class Read, class... Values>
    auto all(std::string_view sql, Read read, const Values&... values)
        -> Result<std::vector<std::invoke_result_t<Read, Row&>>>
    {
        std::vector<std::invoke_result_t<Read, Row&>> rows;
        TRY(each(
            sql, [&](Row& row) { rows.push_back(read(row)); }, values...));
        return rows;
    }

    // The first column of the first row; none without a row.
    template <class T, class... Values>
    Result<std::optional<T>> value(std::string_view sql, const Values&... values)
    {
        auto statement = TRY(prepare(sql));
        statement.start(values...);
        if (!TRY(statement.step()))
            return std::optional<T>();
        auto row = statement.row();
        std::optional<T> value(std::in_place);
        row.into(*value);
        if (row.failed())
            return wrong_column();
        return value;
    }

    // All of the work or nothing of it.
    template <class Work>
    std::invoke_result_t<Work> transaction(Work work)
    {
        TRY(run_script("BEGIN"));
        auto result = work();
        if (result) {
            auto committed = run_script("COMMIT");
            if (committed)
                return result;
            result = std::unexpected(std::move(committed).error());
        }
        (void)run_script("ROLLBACK");
        return result;
    }

private:
    Database(Path path, sqlite3* database) : path_(std::move(path)), database_(database, close) {}
    static void close(sqlite3* database);
    static std::unexpected<Error> wrong_column();

    Path path_;
    std::unique_ptr<sqlite3, void (*)(sqlite3*)> database_; // null after one that could not be begun anew
};

}
