#pragma once

// One connection to a SQLite file, used by one thread at a time. Other threads and processes may have
// connections of their own to the same file. A committed transaction survives a crash and a power failure.
//     database.Write([&] { return database.Run("DELETE FROM files WHERE name = ?", name); });
//
// Statements must be string literals: they are compiled once, and values only ever reach them as parameters.

#include "host/types.h"

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

struct sqlite3;
struct sqlite3_stmt;

namespace host::online {

// Receives a whole sentence about something that went wrong.
using Reporter = std::function<void(const std::string& problem)>;

// Called again and again while another program holds a file. Receives a sentence about it and how long that has
// lasted, and returns whether to go on waiting.
using KeepWaiting =
    std::function<bool(const std::string& reason, std::chrono::steady_clock::duration waited)>;

// Marks a parameter as bytes rather than text.
struct Blob {
    std::string_view bytes;
};

class Database {
public:
    // The result of a query. Only one result of the same statement may exist at a time.
    class Rows {
    public:
        Rows(Database* database, sqlite3_stmt* statement) : mDatabase(database), mStatement(statement) {}
        Rows(const Rows&) = delete;
        ~Rows();

        // Moves to the next row. Returns false at the end and after an error.
        bool Next();
        i64 GetInt(int column) const;
        u64 GetId(int column) const { return static_cast<u64>(GetInt(column)); }
        f64 GetReal(int column) const;
        std::string GetString(int column) const;

    private:
        Database* mDatabase;
        sqlite3_stmt* mStatement;
    };

    // Creates the file and its tables if necessary. Returns null after reporting the reason. A damaged file is
    // left as it is. Later errors go to the same reporter. Unless told otherwise, each call waits up to five seconds
    // for other programs.
    static std::unique_ptr<Database> Open(const std::filesystem::path& path, Reporter reporter,
                                          KeepWaiting keepWaiting = {});
    ~Database();

    // Reads the whole file, and reports and returns false if it is damaged.
    bool CheckIntegrity();
    // Moves what this connection has written from SQLite's log into the file, at most once a second. Call it regularly.
    // A copy of the file is then complete, and an older one can replace it even after the program was killed.
    void EmptyLog();

    template <size_t Size, class... Values>
    Rows Query(const char (&sql)[Size], const Values&... values) {
        sqlite3_stmt* statement = Prepare(sql);
        [[maybe_unused]] int index = 0;
        if (statement)
            (Bind(statement, ++index, values), ...);
        return Rows(this, statement);
    }

    template <size_t Size, class... Values>
    bool Run(const char (&sql)[Size], const Values&... values) {
        const u64 errors = mNumErrors;
        Query(sql, values...).Next();
        return mNumErrors == errors;
    }

    // Returns the first column of the first row, or 0 if there is no row.
    template <size_t Size, class... Values>
    i64 QueryInt(const char (&sql)[Size], const Values&... values) {
        Rows rows = Query(sql, values...);
        return rows.Next() ? rows.GetInt(0) : 0;
    }

    // Reads part of a large value without loading the rest.
    std::string ReadBlob(const char* table, const char* column, i64 row, size_t offset, size_t size);

    // Each runs the body in a transaction, which is committed if the body returns true and no statement has
    // failed. A transaction inside another one is part of the outer one.
    bool Read(const std::function<bool()>& body) { return Transact(false, body); }
    bool Write(const std::function<bool()>& body) { return Transact(true, body); }

    u64 GetNumErrors() const { return mNumErrors; }

private:
    using Clock = std::chrono::steady_clock;

    Database(std::filesystem::path path, Reporter reporter, KeepWaiting keepWaiting);

    bool SetUp();
    bool Transact(bool isWriting, const std::function<bool()>& body);
    bool WaitForOthers(Clock::time_point start) const;
    sqlite3_stmt* Prepare(const char* sql);
    void Fail(int code);

    template <class Integer>
    requires std::is_integral_v<Integer>
    void Bind(sqlite3_stmt* statement, int index, Integer value) {
        BindInt(statement, index, static_cast<i64>(value));
    }
    void BindInt(sqlite3_stmt* statement, int index, i64 value);
    void Bind(sqlite3_stmt* statement, int index, f64 value);
    void Bind(sqlite3_stmt* statement, int index, std::string_view text);
    void Bind(sqlite3_stmt* statement, int index, Blob blob);

    std::filesystem::path mPath;
    Reporter mReporter;
    KeepWaiting mKeepWaiting;
    Clock::time_point mStartOfWaiting;
    Clock::time_point mNextEmptying;
    sqlite3* mConnection = nullptr;
    std::unordered_map<const char*, sqlite3_stmt*> mStatements;
    int mNumChangesInFile = -1; // none are known to be there
    u64 mNumErrors = 0;
    bool mIsEmptyingLog = false;
    bool mIsInTransaction = false;
    bool mHasTransactionFailed = false;
};

} // namespace host::online
