#include "host/online/store.h"

#include "host/online/session.h"
#include "tests/host/online/testserver.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

using namespace host::online;
using namespace std::string_literals;

namespace {

constexpr UserId cAda = 1, cBob = 0xF000000000000002, cPublisher = 3;

class OnlineStore : public testing::Test {
protected:
    FileHandle Share(UserId user, const std::string& name, const std::string& bytes) {
        return mStore.Answer(user, ShareFile{name, bytes}).handle;
    }
    bool Has(FileHandle file) { return mStore.Answer(cAda, ReadSharedFile{file}).IsOk(); }

    TemporaryFolder mFolder;
    std::unique_ptr<Database> mDatabase =
        Database::Open(mFolder / "test.db", [](const std::string& problem) { ADD_FAILURE() << problem; });
    Store mStore{mDatabase.get(), mFolder / "", {.publishers = {{cPublisher}}}};
};

} // namespace

TEST_F(OnlineStore, RanksAgreeWithASortedListAcrossBlocks) {
    struct Score {
        i32 value;
        int upload;
    };
    std::map<UserId, Score> scores;
    std::mt19937 random(7);
    mDatabase->Write([&] {
        for (int upload = 0; upload < 16000; ++upload) {
            // Many scores are equal, and the later ones are all higher, which empties the first blocks.
            const UserId user = upload < 6000 ? upload + 1 : random() % 6000 + 1;
            const i32 value = upload == 5   ? INT32_MIN
                              : upload == 6 ? INT32_MAX
                                            : i32(random() % 40) + upload / 100 - 30;
            const bool keepBest = random() % 4;
            EXPECT_TRUE(mStore.Answer(user, UploadScore{"board", value, keepBest, ""}).IsOk());
            if (!scores.contains(user) || !keepBest || value > scores[user].value)
                scores[user] = {value, upload};
        }
        return true;
    });
    std::vector<UserId> ranking;
    for (const auto& [user, score] : scores)
        ranking.push_back(user);
    std::ranges::sort(ranking, {},
                      [&](UserId user) { return std::pair(-i64{scores[user].value}, scores[user].upload); });

    const auto expectRanks = [&](UserId user, const Request& request, const std::vector<i32>& ranks) {
        const Response page = mStore.Answer(user, request);
        EXPECT_EQ(page.totalEntries, 6000);
        ASSERT_EQ(page.entries.size(), ranks.size());
        for (size_t i = 0; i < ranks.size(); ++i) {
            EXPECT_EQ(page.entries[i].rank, ranks[i]);
            EXPECT_EQ(page.entries[i].user.id, ranking[ranks[i] - 1]);
            EXPECT_EQ(page.entries[i].score, scores[ranking[ranks[i] - 1]].value);
        }
    };
    for (i32 rank = 2; rank < 6000; rank += 37) {
        expectRanks(cBob, ReadRanks{"board", rank, rank + 1}, {rank, rank + 1});
        expectRanks(ranking[rank - 1], ReadRanks{"board", -1, 1, true}, {rank - 1, rank, rank + 1});
    }
    expectRanks(cBob, ReadRanks{"board", 0, 2}, {1, 2});
    expectRanks(cBob, ReadRanks{"board", 6000, INT32_MAX}, {6000});
    expectRanks(cBob, ReadRanks{"board", -5, 5, true}, {});
    expectRanks(cBob, ReadUsers{"board", {ranking[4999], cBob, ranking[2], ranking[2]}}, {3, 5000});
}

TEST_F(OnlineStore, RefusesWhatAUserMayNotDo) {
    const std::string sql = "x'); DROP TABLE scores; --";
    const FileHandle adas = Share(cAda, "../../etc/passwd", "Ada's");
    const FileHandle bobs = Share(cBob, "../../etc/passwd", "Bob's");
    const FileHandle publishers = Share(cPublisher, "uccmapper", "content");
    const struct {
        UserId user;
        Request request;
        Status status;
    } cases[] = {
        {cBob, UploadScore{sql, 5, true, "details"}, Status::Ok},
        {cBob, AttachFile{sql, bobs}, Status::Ok},
        {cBob, AttachFile{sql, adas}, Status::Refused},
        {cAda, AttachFile{sql, adas}, Status::NotFound}, // She has no entry.
        {cBob, UploadScore{"UCC", 0, false, ""}, Status::Refused},
        {cPublisher, UploadScore{"UCC", 0, false, ""}, Status::Ok},
        {cPublisher, AttachFile{"UCC", publishers}, Status::Ok},
        {cBob, AttachFile{"UCC", bobs}, Status::Refused},
        {cBob, UploadScore{"UCC\0"s, 0, false, ""}, Status::Refused},
        {cBob, UploadScore{"board", 0, true, std::string(257, 'x')}, Status::Refused},
        {cBob, FindLeaderboard{"board"}, Status::NotFound},
        {cBob, PublishItem{adas, 0, "Stolen", "", {}}, Status::Refused},
        {cBob, PublishItem{bobs, 0, "Own", "", {"tag"}}, Status::Ok},
        {cBob, ReadSharedFile{adas, 6}, Status::Refused},
        {cBob, SetUserName{"two\nlines"}, Status::Refused},
    };
    for (const auto& test : cases)
        EXPECT_EQ(mStore.Answer(test.user, test.request).status, test.status) << "case " << &test - cases;

    EXPECT_EQ(mStore.Answer(cBob, ReadSharedFile{adas}).file.bytes, "Ada's");
    const LeaderboardEntry entry = mStore.Answer(cAda, ReadRanks{sql, 1, 1}).entries.at(0);
    EXPECT_EQ(std::tie(entry.user.id, entry.details, entry.attachment), std::tuple(cBob, "details", bobs));

    // The operator takes the publisher off the list.
    Store later(mDatabase.get(), mFolder / "", {.publishers = {{cAda}}});
    for (const Request& request :
         {Request(ReadRanks{"UCC", 1, 1}), Request(ReadUsers{"UCC", {cPublisher}})}) {
        EXPECT_EQ(mStore.Answer(cBob, request).entries.size(), 1u);
        EXPECT_TRUE(later.Answer(cBob, request).entries.empty());
    }
    EXPECT_EQ(later.Answer(cAda, ReadRanks{sql, 1, 1}).entries.size(), 1u);
}

TEST_F(OnlineStore, DropsOnlyOldVersionsThatNothingNames) {
    const FileHandle attached = Share(cAda, "save", "0");
    mStore.Answer(cAda, UploadScore{"board", 1, true, ""});
    mStore.Answer(cAda, AttachFile{"board", attached});
    const FileHandle sharedAgain = Share(cAda, "save", "1");
    const FileHandle old = Share(cAda, "save", "2");
    Share(cAda, "save", "3");
    EXPECT_EQ(Share(cAda, "save", "1"), sharedAgain);
    Share(cAda, "save", "");
    EXPECT_TRUE(Has(attached));
    EXPECT_TRUE(Has(sharedAgain));
    EXPECT_TRUE(Has(GetFileHandle(cAda, "save", "")));
    EXPECT_FALSE(Has(old));
}

TEST(OnlineProtocol, KeepsItsBytesAndRejectsAllButWholeMessages) {
    const std::string bytes =
        "\x02\x01\0\0\0"
        "b\xFE\xFF\xFF\xFF\x01\x02\0\0\0xy"s;
    EXPECT_EQ(Encode(UploadScore{"b", -2, true, "xy"}), bytes);
    EXPECT_EQ(Encode(DecodeRequest(bytes).value()), bytes);
    for (size_t size = 0; size < bytes.size(); ++size)
        EXPECT_FALSE(DecodeRequest(bytes.substr(0, size)));
    for (const std::string& bad : {bytes + '\0', "\xFF"s, "\x05\0\0\0\0\xFF\xFF\xFF\x7F"s})
        EXPECT_FALSE(DecodeRequest(bad));
}

TEST(OnlineSession, OpensOnlyFreshPacketsOfTheKeysOwner) {
    const Identity serverIdentity, ada, mallory;
    Session server(&serverIdentity, Session::Role::Server), client(&ada, Session::Role::Client);
    ASSERT_TRUE(server.AcceptGreeting(client.GetGreeting()) && client.AcceptGreeting(server.GetGreeting()));
    EXPECT_EQ(GetUserIdOfKey(server.GetPeerKey()), ada.GetUserId());

    const std::string packet = client.Seal(0, "secret");
    EXPECT_EQ(packet.find("secret"), std::string::npos);
    for (size_t i = 0; i < packet.size(); ++i) {
        std::string tampered = packet;
        tampered[i] ^= 2;
        EXPECT_FALSE(server.Open(0, tampered));
    }
    EXPECT_FALSE(server.Open(1, packet));
    EXPECT_FALSE(client.Open(0, packet)); // reflected
    EXPECT_EQ(server.Open(0, packet), "secret");
    EXPECT_FALSE(server.Open(0, packet)); // replayed

    // Mallory greets a new connection with Ada's greeting, and then replays her packet or seals one himself.
    Session fooled(&serverIdentity, Session::Role::Server), impostor(&mallory, Session::Role::Client);
    ASSERT_TRUE(fooled.AcceptGreeting(client.GetGreeting()) && impostor.AcceptGreeting(fooled.GetGreeting()));
    EXPECT_FALSE(fooled.Open(0, packet));
    EXPECT_FALSE(fooled.Open(0, impostor.Seal(0, "forged")));
}
