// The store's leaderboards. Scores are ordered by a sort key, and counted in blocks of neighbouring keys. A
// rank then costs one pass over the blocks and one over a single block, instead of one over all scores.

#include "host/online/store.h"

#include <algorithm>

namespace host::online {

namespace {

// A block that grows past this is split, so work inside one block touches at most this many
// scores.
constexpr i64 cMaxBlockEntries = 2048;
constexpr i64 cLowestKey = INT64_MIN; // where a leaderboard's first block starts

// Works on one leaderboard. The id and counters are read once, and SetScore raises the counters
// only in the database, so an object serves a single upload. Two tables have to agree: scores has
// a row for each user, and rank_blocks has the number of those rows from each first_key up to the
// next.
class Board {
public:
    // A leaderboard that does not exist reads as an empty one.
    Board(Database* database, const std::string& name) : mDatabase(database) {
        auto row = database->Query("SELECT id, entries, uploads FROM boards WHERE name = ?", name);
        if (!row.Next())
            return;
        mId = row.GetInt(0);
        mNumEntries = row.GetInt(1);
        mNumUploads = row.GetInt(2);
    }

    bool Exists() const { return mId != 0; }
    i64 GetId() const { return mId; }
    i64 GetNumEntries() const { return mNumEntries; }

    void Create(const std::string& name, UserId creator) {
        mDatabase->Run("INSERT INTO boards (name, creator) VALUES (?, ?)", name, creator);
        // Read the id before the next insert, which may change it. The block at the lowest key
        // then gives FindBlock a result for every key.
        mId = mDatabase->QueryInt("SELECT last_insert_rowid()");
        mDatabase->Run("INSERT INTO rank_blocks VALUES (?, ?, 0)", mId, cLowestKey);
    }

    std::optional<i64> FindKey(UserId user) const {
        auto row = mDatabase->Query("SELECT sort_key FROM scores WHERE board = ? AND user = ?", mId, user);
        return row.Next() ? std::optional(row.GetInt(0)) : std::nullopt;
    }

    // Higher scores get lower keys, and equal scores keep the order of their uploads.
    i64 MakeKey(i32 score) const { return i64{~score} * (i64{1} << 32) + (mNumUploads & 0xFFFFFFFF); }

    // The old key leaves its block before the new one is added, and the row is written in between,
    // because AddToBlock may split a block and then needs counts and rows to agree. A new score
    // also drops the attached file.
    void SetScore(UserId user, std::optional<i64> oldKey, const UploadScore& upload) {
        if (oldKey)
            RemoveFromBlock(*oldKey);
        // The inverted score fills the upper 32 bits and the upload counter the lower ones. A
        // score of 100 at counter 7 gives -101 * 2^32 + 7. At counter 9 the same score gives a key
        // higher by 2, so it ranks below.
        const i64 key = MakeKey(upload.score);
        mDatabase->Run(
            "INSERT INTO scores VALUES (?1, ?2, ?3, ?4, ?5, NULL) ON CONFLICT (board, user)"
            " DO UPDATE SET sort_key = ?3, score = ?4, details = ?5, attachment = NULL",
            mId, user, key, upload.score, Blob{upload.details});
        AddToBlock(key);
        // The negation adds 1 for a user's first score and 0 for a replacement.
        mDatabase->Run("UPDATE boards SET entries = entries + ?, uploads = uploads + 1 WHERE id = ?", !oldKey,
                       mId);
    }

    // Adds up the blocks before the key's own and counts rows only within that one. With 1024
    // entries in earlier blocks and 10 lower keys in its own, the rank is 1 + 1024 + 10 = 1035.
    // For the first block, total gives 0 where sum would give NULL.
    i64 GetRank(i64 key) const {
        return mDatabase->QueryInt(
            "SELECT 1 + (SELECT total(entries) FROM rank_blocks WHERE board = ?1 AND first_key < ?2)"
            " + (SELECT count(*) FROM scores WHERE board = ?1 AND sort_key >= ?2 AND sort_key < ?3)",
            mId, FindBlock(key), key);
    }

    // Subtracts the counts of whole blocks until the rest lies inside one. With blocks of 1024 and
    // 1025 entries, rank 1500 leaves 1499 to skip, then 475 within the second block. The rank must
    // be at least 1, and one beyond the last entry gives nothing.
    std::optional<i64> FindKeyOfRank(i64 rank) const {
        auto blocks = mDatabase->Query(
            "SELECT first_key, entries FROM rank_blocks WHERE board = ? ORDER BY first_key", mId);
        for (i64 above = rank - 1; blocks.Next(); above -= blocks.GetInt(1)) {
            if (above < blocks.GetInt(1))
                return SkipKeys(blocks.GetInt(0), above);
        }
        return std::nullopt;
    }

    // Appends entries from the given one downwards.
    void ReadEntries(i64 key, i64 rank, i64 count, std::vector<LeaderboardEntry>* entries) const {
        // The left join keeps players who have no row in users. Key and rank must belong to the
        // same entry, since further ranks are only counted up from there.
        auto rows = mDatabase->Query(
            "SELECT user, name, score, details, attachment FROM scores LEFT JOIN users ON users.id = user"
            " WHERE board = ? AND sort_key >= ? ORDER BY sort_key LIMIT ?",
            mId, key, count);
        while (rows.Next())
            entries->push_back({static_cast<i32>(rank++), User{rows.GetId(0), rows.GetString(1)},
                                static_cast<i32>(rows.GetInt(2)), rows.GetString(3), rows.GetId(4)});
    }

private:
    i64 FindBlock(i64 key) const {
        return mDatabase->QueryInt(
            "SELECT max(first_key) FROM rank_blocks WHERE board = ? AND first_key <= ?", mId, key);
    }

    i64 SkipKeys(i64 firstKey, i64 count) const {
        return mDatabase->QueryInt(
            "SELECT sort_key FROM scores WHERE board = ? AND sort_key >= ? ORDER BY sort_key LIMIT 1 OFFSET "
            "?",
            mId, firstKey, count);
    }

    // Returns the block's new count.
    i64 ChangeCount(i64 block, i64 change) {
        mDatabase->Run("UPDATE rank_blocks SET entries = entries + ? WHERE board = ? AND first_key = ?",
                       change, mId, block);
        return mDatabase->QueryInt("SELECT entries FROM rank_blocks WHERE board = ? AND first_key = ?", mId,
                                   block);
    }

    void AddToBlock(i64 key) {
        const i64 block = FindBlock(key);
        const i64 count = ChangeCount(block, 1);
        if (count <= cMaxBlockEntries)
            return;
        // Of 2049 entries, 1024 stay, and a new block of 1025 starts at the key after them.
        // SkipKeys looks that key up in scores, so the new row must be there already.
        const i64 kept = count / 2;
        mDatabase->Run("INSERT INTO rank_blocks VALUES (?, ?, ?)", mId, SkipKeys(block, kept), count - kept);
        ChangeCount(block, kept - count);
    }

    void RemoveFromBlock(i64 key) {
        const i64 block = FindBlock(key);
        // The first block stays even when it is empty, as FindBlock needs it. When another one
        // goes, its range of keys falls to the block before it.
        if (ChangeCount(block, -1) == 0 && block != cLowestKey)
            mDatabase->Run("DELETE FROM rank_blocks WHERE board = ? AND first_key = ?", mId, block);
    }

    Database* mDatabase;
    i64 mId = 0;
    i64 mNumEntries = 0;
    i64 mNumUploads = 0;
};

Response MakePage(const std::string& name, const Board& board) {
    Response response(Status::Ok, GetLeaderboardHandle(name));
    response.totalEntries = static_cast<i32>(board.GetNumEntries());
    return response;
}

} // namespace

bool Store::MayWrite(UserId user, const std::string& board) const {
    return IsValidName(board) &&
           (board != cContentLeaderboard || !mRules.publishers || mRules.publishers->contains(user));
}

// An operator withdraws content by taking its publisher off the list.
void Store::RemoveWithdrawn(const std::string& board, std::vector<LeaderboardEntry>* entries) const {
    // Ranks and the total stay as they were: without the second of three entries, a page shows
    // ranks 1 and 3.
    std::erase_if(*entries, [&](const LeaderboardEntry& entry) { return !MayWrite(entry.user.id, board); });
}

Response Store::Handle(UserId, const FindLeaderboard& request) {
    const Board board(mDatabase, request.board);
    return board.Exists() ? MakePage(request.board, board) : Status::NotFound;
}

Response Store::Handle(UserId user, const UploadScore& request) {
    if (!MayWrite(user, request.board) || request.details.size() > cMaxDetailsSize)
        return Status::Refused;
    Board board(mDatabase, request.board);
    if (!board.Exists()) {
        // This is counted only when a leaderboard is about to be created, so a user at the limit
        // can still upload to existing ones.
        if (mDatabase->QueryInt("SELECT count(*) FROM boards WHERE creator = ?", user) >=
            mRules.maxBoardsPerUser)
            return Status::Refused;
        board.Create(request.board, user);
    }
    const std::optional<i64> oldKey = board.FindKey(user);
    // With keepBest, an equal score changes nothing, because its later upload gives it a higher
    // key. The old details and attachment stay too.
    if (!oldKey || !request.keepBest || board.MakeKey(request.score) < *oldKey)
        board.SetScore(user, oldKey, request);
    return {Status::Ok, GetLeaderboardHandle(request.board)};
}

Response Store::Handle(UserId user, const AttachFile& request) {
    if (!MayWrite(user, request.board) || !OwnsFile(user, request.file))
        return Status::Refused;
    const Board board(mDatabase, request.board);
    if (!board.FindKey(user))
        return Status::NotFound;
    mDatabase->Run("UPDATE scores SET attachment = ? WHERE board = ? AND user = ?", request.file,
                   board.GetId(), user);
    return {Status::Ok, GetLeaderboardHandle(request.board)};
}

Response Store::Handle(UserId user, const ReadRanks& request) {
    const Board board(mDatabase, request.board);
    Response response = MakePage(request.board, board);
    i64 origin = 0;
    if (request.aroundUser) {
        const std::optional<i64> key = board.FindKey(user);
        if (!key)
            return response;
        origin = board.GetRank(*key);
    }
    // Around a user, the request has offsets from the user's rank, otherwise plain ranks. At rank
    // 2, offsets -4 to 5 mean -2 to 7, which becomes first = 1 and count = 7. A reversed range
    // reads nothing.
    const i64 first = std::max<i64>(origin + request.first, 1);
    const i64 count = std::min<i64>(origin + request.last - first + 1, cMaxEntriesPerRequest);
    if (const std::optional<i64> key = count > 0 ? board.FindKeyOfRank(first) : std::nullopt)
        board.ReadEntries(*key, first, count, &response.entries);
    RemoveWithdrawn(request.board, &response.entries);
    return response;
}

Response Store::Handle(UserId, const ReadUsers& request) {
    if (request.users.size() > cMaxEntriesPerRequest)
        return Status::Refused;
    const Board board(mDatabase, request.board);
    Response response = MakePage(request.board, board);
    // The set puts the entries in rank order and merges a user who is requested twice. Users
    // without a score are left out.
    std::set<i64> keys;
    for (const UserId user : request.users) {
        if (const std::optional<i64> key = board.FindKey(user))
            keys.insert(*key);
    }
    for (const i64 key : keys)
        board.ReadEntries(key, board.GetRank(key), 1, &response.entries);
    RemoveWithdrawn(request.board, &response.entries);
    return response;
}

} // namespace host::online
