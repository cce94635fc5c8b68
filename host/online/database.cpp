#include "host/online/database.h"

#include <sqlite3.h>

namespace host::online {

namespace {

constexpr auto cPatience = std::chrono::seconds(5);
constexpr auto cLogInterval = std::chrono::seconds(1);
constexpr i64 cSchemaVersion = 1;

// A score's sort key orders its leaderboard. The rank blocks count the scores from one sort key up to the next
// block's, so that a rank is found without counting every score above it.
constexpr const char* cSchema = R"(
    CREATE TABLE users (id INTEGER PRIMARY KEY, name TEXT NOT NULL);
    CREATE TABLE boards (id INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE, creator INTEGER NOT NULL,
                         entries INTEGER NOT NULL DEFAULT 0, uploads INTEGER NOT NULL DEFAULT 0);
    CREATE INDEX boards_by_creator ON boards (creator);
    CREATE TABLE scores (board INTEGER NOT NULL, user INTEGER NOT NULL, sort_key INTEGER NOT NULL,
                         score INTEGER NOT NULL, details BLOB NOT NULL, attachment INTEGER,
                         PRIMARY KEY (board, user));
    CREATE UNIQUE INDEX scores_by_rank ON scores (board, sort_key);
    CREATE INDEX scores_by_attachment ON scores (attachment) WHERE attachment IS NOT NULL;
    CREATE TABLE rank_blocks (board INTEGER, first_key INTEGER, entries INTEGER NOT NULL,
                              PRIMARY KEY (board, first_key)) WITHOUT ROWID;
    CREATE TABLE shared_files (id INTEGER PRIMARY KEY, handle INTEGER NOT NULL UNIQUE, owner INTEGER NOT NULL,
                               name TEXT NOT NULL, size INTEGER NOT NULL, bytes BLOB NOT NULL);
    CREATE INDEX shared_files_by_owner ON shared_files (owner, name, size);
    CREATE TABLE workshop_items (id INTEGER PRIMARY KEY, owner INTEGER NOT NULL, file INTEGER NOT NULL,
                                 preview INTEGER NOT NULL, title TEXT NOT NULL, description TEXT NOT NULL,
                                 tags TEXT NOT NULL, visibility INTEGER NOT NULL, file_type INTEGER NOT NULL);
    CREATE INDEX workshop_items_by_owner ON workshop_items (owner);

    CREATE TABLE files (profile INTEGER, name TEXT, bytes BLOB NOT NULL, PRIMARY KEY (profile, name));
    CREATE TABLE stats (profile INTEGER, name TEXT, value REAL NOT NULL, PRIMARY KEY (profile, name));
    CREATE TABLE achievements (profile INTEGER, name TEXT, PRIMARY KEY (profile, name));
    CREATE TABLE friends (profile INTEGER, user INTEGER, name TEXT NOT NULL, PRIMARY KEY (profile, user));
    CREATE TABLE settings (profile INTEGER, name TEXT, value INTEGER NOT NULL, PRIMARY KEY (profile, name));
    CREATE TABLE outbox (id INTEGER PRIMARY KEY AUTOINCREMENT, user INTEGER NOT NULL, request BLOB NOT NULL);
    CREATE TABLE servers (address TEXT PRIMARY KEY, public_key BLOB NOT NULL);
    PRAGMA user_version = 1;
)";

} // namespace

Database::Rows::~Rows() {
    if (!mStatement)
        return;
    sqlite3_reset(mStatement);
    sqlite3_clear_bindings(mStatement);
}

bool Database::Rows::Next() {
    if (!mStatement)
        return false;
    const int result = sqlite3_step(mStatement);
    if (result != SQLITE_ROW && result != SQLITE_DONE)
        mDatabase->Fail(result);
    return result == SQLITE_ROW;
}

i64 Database::Rows::GetInt(int column) const {
    return sqlite3_column_int64(mStatement, column);
}

f64 Database::Rows::GetReal(int column) const {
    return sqlite3_column_double(mStatement, column);
}

std::string Database::Rows::GetString(int column) const {
    const auto* bytes = static_cast<const char*>(sqlite3_column_blob(mStatement, column));
    return bytes ? std::string(bytes, static_cast<size_t>(sqlite3_column_bytes(mStatement, column))) : "";
}

Database::Database(std::filesystem::path path, Reporter reporter, KeepWaiting keepWaiting)
    : mPath(std::move(path)), mReporter(std::move(reporter)), mKeepWaiting(std::move(keepWaiting)) {}

Database::~Database() {
    for (const auto& [sql, statement] : mStatements)
        sqlite3_finalize(statement);
    sqlite3_close(mConnection);
}

std::unique_ptr<Database> Database::Open(const std::filesystem::path& path, Reporter reporter,
                                         KeepWaiting keepWaiting) {
    std::unique_ptr<Database> database(new Database(path, std::move(reporter), std::move(keepWaiting)));
    return database->SetUp() ? std::move(database) : nullptr;
}

bool Database::SetUp() {
    const auto execute = [this](const char* sql) {
        // Switching to the write-ahead log ignores the busy handler when two programs create the file at once.
        const auto start = Clock::now();
        int result = sqlite3_exec(mConnection, sql, nullptr, nullptr, nullptr);
        while (result == SQLITE_BUSY && WaitForOthers(start))
            result = sqlite3_exec(mConnection, sql, nullptr, nullptr, nullptr);
        if (result != SQLITE_OK)
            Fail(result);
        return result == SQLITE_OK;
    };

    if (const int result = sqlite3_open(mPath.c_str(), &mConnection); result != SQLITE_OK) {
        Fail(result);
        return false;
    }
    const auto onBusy = [](void* self, int count) -> int {
        auto* database = static_cast<Database*>(self);
        if (count == 0)
            database->mStartOfWaiting = Clock::now();
        return database->WaitForOthers(database->mStartOfWaiting);
    };
    sqlite3_busy_handler(mConnection, onBusy, this);
    if (!execute("PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL"))
        return false;

    const i64 version = QueryInt("PRAGMA user_version");
    if (version == 0)
        return Write([&] { return QueryInt("PRAGMA user_version") != 0 || execute(cSchema); });
    if (version != cSchemaVersion)
        mReporter(mPath.string() + " was written by another version of the game and cannot be used.");
    return version == cSchemaVersion;
}

bool Database::WaitForOthers(Clock::time_point start) const {
    if (mIsEmptyingLog)
        return false; // It can be done later.
    sqlite3_sleep(20);
    const auto waited = Clock::now() - start;
    return mKeepWaiting ? mKeepWaiting(mPath.string() + " is in use by another program.", waited)
                        : waited < cPatience;
}

bool Database::CheckIntegrity() {
    Rows rows = Query("PRAGMA quick_check(1)");
    if (!rows.Next())
        return false;
    const bool isIntact = rows.GetString(0) == "ok";
    if (!isIntact)
        Fail(SQLITE_CORRUPT);
    return isIntact;
}

void Database::EmptyLog() {
    const int numChanges = sqlite3_total_changes(mConnection);
    if (numChanges == mNumChangesInFile || Clock::now() < mNextEmptying)
        return;
    mNextEmptying = Clock::now() + cLogInterval;
    mIsEmptyingLog = true;
    const int result =
        sqlite3_wal_checkpoint_v2(mConnection, nullptr, SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
    mIsEmptyingLog = false;
    if (result == SQLITE_BUSY)
        return;
    mNumChangesInFile = numChanges;
    if (result != SQLITE_OK)
        Fail(result);
}

bool Database::Transact(bool isWriting, const std::function<bool()>& body) {
    if (mIsInTransaction)
        return body() && !mHasTransactionFailed;
    if (!(isWriting ? Run("BEGIN IMMEDIATE") : Run("BEGIN")))
        return false;

    mIsInTransaction = true;
    const bool isComplete = body() && !mHasTransactionFailed;
    mIsInTransaction = mHasTransactionFailed = false;
    if (isComplete && Run("COMMIT"))
        return true;
    if (!sqlite3_get_autocommit(mConnection))
        Run("ROLLBACK");
    return false;
}

sqlite3_stmt* Database::Prepare(const char* sql) {
    // SQLite ends a transaction by itself after some errors. Later statements would then commit one by one.
    if (mHasTransactionFailed) {
        ++mNumErrors;
        return nullptr;
    }
    sqlite3_stmt*& statement = mStatements[sql];
    if (statement)
        return statement;
    const int result =
        sqlite3_prepare_v3(mConnection, sql, -1, SQLITE_PREPARE_PERSISTENT, &statement, nullptr);
    if (result != SQLITE_OK)
        Fail(result);
    return statement;
}

std::string Database::ReadBlob(const char* table, const char* column, i64 row, size_t offset, size_t size) {
    std::string bytes(size, '\0');
    sqlite3_blob* blob = nullptr;
    int result = sqlite3_blob_open(mConnection, "main", table, column, row, 0, &blob);
    if (result == SQLITE_OK)
        result = sqlite3_blob_read(blob, bytes.data(), static_cast<int>(size), static_cast<int>(offset));
    if (result != SQLITE_OK)
        Fail(result);
    sqlite3_blob_close(blob);
    return bytes;
}

void Database::Fail(int code) {
    ++mNumErrors;
    mHasTransactionFailed = mIsInTransaction;
    if (code == SQLITE_CORRUPT || code == SQLITE_NOTADB) {
        // The file may be intact, and its log one that belongs to another version of it.
        sqlite3_db_config(mConnection, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
        mReporter(mPath.string() +
                  " is damaged and has been left as it is. Restore it from a backup, or move "
                  "it away to start afresh.");
    } else if (code == SQLITE_FULL)
        mReporter(mPath.string() + " cannot be written because the disk is full. Earlier saves are intact.");
    else
        mReporter(mPath.string() + " cannot be read or written: " + sqlite3_errstr(code) + ".");
}

void Database::BindInt(sqlite3_stmt* statement, int index, i64 value) {
    sqlite3_bind_int64(statement, index, value);
}

void Database::Bind(sqlite3_stmt* statement, int index, f64 value) {
    sqlite3_bind_double(statement, index, value);
}

// SQLite takes a null pointer for NULL, so empty values need a pointer too.
void Database::Bind(sqlite3_stmt* statement, int index, std::string_view text) {
    sqlite3_bind_text64(statement, index, text.empty() ? "" : text.data(), text.size(), SQLITE_TRANSIENT,
                        SQLITE_UTF8);
}

void Database::Bind(sqlite3_stmt* statement, int index, Blob blob) {
    sqlite3_bind_blob64(statement, index, blob.bytes.empty() ? "" : blob.bytes.data(), blob.bytes.size(),
                        SQLITE_TRANSIENT);
}

} // namespace host::online
