/*
 * Checks uploads, downloads and mounted content with a live online manager and real files on disk.
 * A test starts a transfer inside Run, and Await then updates the manager until the message that
 * ends it has reached a listener. Where another user's files are needed, a second client writes
 * and shares them under names and contents that the test picks. Handles tie the parts together: a
 * context lists the handles of its files, and the published list carries the handles of the
 * contexts.
 */
#include "engine/fileio/kzfile.h"
#include "engine/messages/kzremotestoragecontext.h"
#include "engine/online/kzdownloadablecontent.h"
#include "engine/online/kzsteamuserstorage.h"
#include "host/online/client.h"
#include "tests/engine/assets/packwriter.h"
#include "tests/engine/online/onlineworld.h"
#include "tests/host/online/testserver.h"
#include "tests/reports.h"

using namespace std::string_literals;
using enum MessageType;
namespace online = host::online;

namespace {

class OnlineStorage : public OnlineWorld {
protected:
    // What the four transfer messages have in common. The name is copied into a std::string, so a
    // result can be compared after the message is gone.
    struct Result {
        MessageType mType;
        std::string mName;
        u64 mHandle;
    };

    // Starts transfers and returns the one message with which they end.
    Result Transfer(const std::function<void(KZSteamUserStorage& storage)>& start) {
        // Shared with the listener, which lives until Stop and so outlasts this call. It still
        // hears the messages of later transfers, and a vector on the stack would be gone by then.
        const auto results = std::make_shared<std::vector<Result>>();
        Run([&] {
            Listen(
                {CloudUploadSuccess, CloudUploadFail, CloudDownloadSuccess, CloudDownloadFail},
                [results](KZMessage* message) {
                    const auto& [name, handle] =
                        *KZRead<CloudUploadSuccess, CloudUploadFail, CloudDownloadSuccess, CloudDownloadFail>(
                            message);
                    results->push_back({message->mType, std::string(name), handle});
                });
            start(static_cast<KZSteamUserStorage&>(*gpOnlineManager->GetUserStorage()));
            // The answer has to come in a later update, not from within the call that starts the
            // transfer.
            EXPECT_TRUE(results->empty());
        });
        Await([] { return !gpOnlineManager->GetUserStorage()->IsCloudSyncInProgress(); });
        // However many files were started, one message ends them all. If none came, at(0) throws
        // instead of reading past the end.
        EXPECT_EQ(results->size(), 1u);
        return results->at(0);
    }

    Result Download(u64 handle) {
        return Transfer([&](auto& storage) {
            storage.RetrieveUGC(handle, 0, "wanted", nullptr, CloudDownloadSuccess, CloudDownloadFail);
        });
    }

    // The stream ends with this function and the bytes often with the caller's statement, while
    // the transfer finishes some updates later. The storage must therefore have taken the contents
    // before it returns.
    static void Store(KZUserStorage& storage, const KZString& name, const std::string& bytes,
                      KZRemoteStorageContext* context = nullptr) {
        KZStream stream;
        stream.AttachBuffer(bytes.data(), bytes.size());
        EXPECT_TRUE(
            storage.StoreFileRemote(name, &stream, context, true, CloudUploadSuccess, CloudUploadFail));
    }

    // Another user writes and shares a file.
    u64 Share(online::Client& client, const std::string& name, const std::string& bytes) {
        // Zero stands for "no answer yet", so a share that yields no handle keeps the loop below
        // going until Await gives up.
        u64 handle = 0;
        client.GetProfile().WriteFile(name, bytes);
        const online::Call call =
            client.Share(name, [&](const online::Response& result) { handle = result.handle; });
        // Each round updates the game's manager and then runs the callbacks of the other client,
        // so both sides make progress.
        Await([&] { return client.RunCallbacks(), handle != 0; });
        return handle;
    }

    // Builds the bytes of a context file: the version first, then the context, both in the same
    // pass. The claimed name is written inside the file and need not match the name under which
    // the file is shared.
    std::string MakeContext(const char* claimedName, const std::vector<u64>& handles) {
        KZRemoteStorageContext context;
        context.mFileName = claimedName;
        for (const u64 handle : handles)
            context.mAssets.emplace_back().mRemoteAssetHandle = handle;
        KZStream stream;
        stream.OpenGrowingBuffer();
        KZSerializeContext pass;
        KZSerializeContext::SerializeVersion(&pass, &stream, true);
        context.Serialize(&pass, &stream, true);
        return std::string(stream.GetBuffer(), stream.GetBuffer() + stream.GetSize());
    }
};

} // namespace

TEST_F(OnlineStorage, AContextsFilesAreSharedAndComeBackWithOneMessage) {
    Start();
    const std::string folder = "remote/" + std::to_string(gpOnlineManager->GetCurrentUser()->GetUserId());
    const KZFileName contextName = (folder + "/map.context").c_str();
    const Result stored = Transfer([&](auto& storage) {
        auto* context = storage.SerializeRemoteStorageContext((folder + "/map").c_str(), 0, true, false);
        Store(storage, storage.GetRemoteFilePath("maps/a.vlw", 0, false), "first", context);
        Store(storage, storage.GetRemoteFilePath("maps/b.vlw", 0, false), "", context);
        // A null result means refusal: the first name climbs out of the user's folder with "..",
        // the second lies in the folder of another user id.
        EXPECT_FALSE(
            storage.SerializeRemoteStorageContext((folder + "/../../escape").c_str(), 0, true, false));
        EXPECT_FALSE(storage.SerializeRemoteStorageContext("remote/7/theirs", 0, true, false));
    });
    // Two files were stored, but the one message names the context that they share.
    EXPECT_EQ(std::pair(stored.mType, stored.mName), std::pair(CloudUploadSuccess, std::string(contextName)));
    const Result shared =
        Transfer([&](auto& storage) { Store(storage, contextName, ReadFile(folder + "/map.context")); });
    EXPECT_EQ(Transfer([&](auto& storage) {
                  storage.PublishWorkshopItem(contextName, "", "Title", "", {}, 0, 0, CloudUploadSuccess,
                                              CloudUploadFail);
              }).mType,
              CloudUploadSuccess);

    Start();
    // With the local copies gone, whatever the checks below find must have come from the download.
    std::filesystem::remove_all("remote");
    const Result fetched = Download(shared.mHandle);
    // Download asks for the name "wanted", yet the message has to carry the name under which the
    // context was shared.
    EXPECT_EQ(std::pair(fetched.mType, fetched.mName),
              std::pair(CloudDownloadSuccess, std::string(contextName)));
    EXPECT_EQ(ReadFile(folder + "/maps/a.vlw"), "first");
    // The second file is empty, so its existence is checked and not its contents.
    EXPECT_TRUE(std::filesystem::exists(folder + "/maps/b.vlw"));
    // Nobody shared this handle. The request must still end with a failure message, or Transfer
    // would have nothing to return.
    EXPECT_EQ(Download(12345).mType, CloudDownloadFail);
}

TEST_F(OnlineStorage, APeersFilesStayInItsOwnFolder) {
    Start();
    const auto peer = OpenAnotherCopy();
    const std::string own = "remote/" + std::to_string(peer->GetUser().id) + "/";
    const std::string outside = GetPlayerFolder() / "outside";
    // The second name only starts like the peer's folder: if that is "remote/12/", it becomes
    // "remote/120/other", which a comparison without the final slash would let through. The others
    // climb out, are absolute, or name files outside the peer's folder.
    for (const std::string& name : {own + "../../escape", own.substr(0, own.size() - 1) + "0/other", outside,
                                    "rad.radbin"s, "ucc/mounted0000.kzz"s, "uccmapper"s}) {
        const u64 handle = Share(*peer, name, "hostile");
        EXPECT_EQ(Download(handle).mType, CloudDownloadFail) << name;
        // The same file again, now listed by a context whose own name is allowed, so the failure
        // must come from the listed file.
        EXPECT_EQ(Download(Share(*peer, own + "a.context", MakeContext("", {handle}))).mType,
                  CloudDownloadFail);
        // Normalizing shows where the file would have landed: "remote/12/../../escape" becomes
        // "escape".
        EXPECT_NE(ReadFile(std::filesystem::path(name).lexically_normal()), "hostile");
    }
    EXPECT_EQ(Download(Share(*peer, own + "broken.context", "no context")).mType, CloudDownloadFail);
    // The name in the message is one that callers delete, so it must not come from inside the file.
    const Result empty = Download(Share(*peer, own + "empty.context", MakeContext("rad.radbin", {})));
    // A context that lists no files is valid and succeeds at once with nothing to fetch.
    EXPECT_EQ(empty.mType, CloudDownloadSuccess);
    EXPECT_THAT(empty.mName, testing::EndsWith("\\empty.context"));
}

TEST_F(OnlineStorage, PublishedContentIsDownloadedOnceAndMounted) {
    TemporaryFolder folders;
    // Opened for a moment just to learn the user id, which the server's list of publishers needs
    // before the server starts. The publisher is opened again below, once its folder holds the
    // server's address.
    const online::UserId publisherId = online::Client::Open(folders / "publisher", nullptr)->GetUser().id;
    WriteFile(folders / "server/publishers.txt", std::to_string(publisherId));
    WriteFile(folders / "server/items.json", R"({"items": [{"defindex": 7}]})");
    const TestServer server(folders / "server");
    WriteFile(folders / "publisher/server.txt", server.GetAddress());
    WriteFile(GetPlayerFolder() / "server.txt", server.GetAddress());
    Start();

    const auto publisher = online::Client::Open(folders / "publisher", nullptr);
    // Shares the two parts of a pack and then a context that lists them, and returns the handle of
    // the context.
    const auto publish = [&](const std::string& name) {
        WritePack(folders / name, {{name + ".mission", "text", 4, 0}});
        std::vector<u64> handles;
        for (const char* part : {"0000.kzz", "0001.kzz"})
            handles.push_back(
                Share(*publisher, "UCC\\" + name + "\\" + part, ReadFile(folders / (name + part))));
        return Share(*publisher, "UCC\\" + name + "\\context.context", MakeContext("", handles));
    };
    // Shares the list of contexts and attaches it to the publisher's score on the board "UCC". The
    // items 8, 7 and 0 line up with locked, owned and free. The server's items.json has only 7, so
    // the player gets the second and third but not the first.
    const auto publishList = [&](const std::vector<u64>& contexts) {
        std::string mapper;
        for (const u32 word : {1, 3, 8, 7, 0, 3}) // Nobody has to own the item 0.
            Append(&mapper, word);
        for (const u64 handle : contexts)
            Append(&mapper, handle);
        const u64 mapperHandle = Share(*publisher, "uccmapper", mapper);
        (void)publisher->Write(online::UploadScore{"UCC", 0, false, ""}, nullptr);
        bool isStored = false;
        const online::Call call = publisher->Write(online::AttachFile{"UCC", mapperHandle},
                                                   [&](const online::Response&) { isStored = true; });
        // Waits for the answer and until nothing is left to send, so that the player's next
        // request finds the new list.
        Await([&] { return publisher->RunCallbacks(), isStored && publisher->HasSentEverything(); });
    };
    const u64 locked = publish("locked"), owned = publish("owned"), free = publish("free");
    publishList({locked, owned, free});

    int completed = 0;
    Run([&] { Listen({UCCDownloadComplete}, [&](KZMessage*) { ++completed; }); });
    const auto download = [&] {
        Run([] { gpOnlineManager->GetDownloadableContent()->RequestDownload(); });
        // The count is captured after the request has returned, so only a completion in a later
        // update ends the wait.
        Await([&, before = completed] { return completed > before; });
    };
    download();
    EXPECT_NE(gpAssetManager->FindAssetId("owned.mission"), cNoRadId);
    EXPECT_EQ(gpAssetManager->FindAssetId("locked.mission"), cNoRadId);
    EXPECT_NE(gpAssetManager->FindAssetId("free.mission"), cNoRadId);
    // The suffix s keeps the zero bytes, at the first of which a plain literal would end. Only the
    // handles of owned and free follow, since locked was not downloaded.
    std::string cache = "\1\0\0\0\2\0\0\0\0\0\0\0\0\0\0\0\2\0\0\0"s;
    Append(&cache, owned);
    Append(&cache, free);
    const std::filesystem::path cachePath = GetPlayerFolder() / "VU2/ucc.cache";
    EXPECT_EQ(ReadFile(cachePath), cache);
    EXPECT_FALSE(KZFile::Exists("uccmapper") || KZFile::Exists("UCC/owned/context.context"));

    const std::filesystem::path folder = "UCC/owned", pack = folder / "0001.kzz", seen = "ucc.seen";
    // The cases run in this order and each starts from what the one before left behind. Removing
    // UCC brings no download in the second case, but it does in the eighth, after ucc.files was
    // lost.
    const struct {
        const char* event;
        std::function<void()> change;
        bool isDownloadedAgain;
    } cases[] = {
        {"nothing", [] {}, false},
        {"the player removes it", [&] { std::filesystem::remove_all("UCC"); }, false},
        {"the player wants it back", [&] { std::filesystem::create_directories(folder); }, true},
        {"a lost file", [&] { std::filesystem::remove(pack); }, true},
        {"a new game folder", [&] { std::filesystem::remove_all("UCC"), std::filesystem::remove(seen); },
         true},
        {"a new game folder with a copy", [&] { std::filesystem::remove(seen); }, false},
        {"a lost list of files", [&] { std::filesystem::remove(GetPlayerFolder() / "VU2/ucc.files"); },
         false},
        {"a new game folder after that", [&] { std::filesystem::remove_all("UCC"); }, true},
        {"a damaged list", [&] { WriteFile(cachePath, "damaged"); }, true},
    };
    for (const auto& [event, change, isDownloadedAgain] : cases) {
        SCOPED_TRACE(event);
        // Marks a pack that is present, so that a new download shows as changed contents. A
        // missing pack is not written, since that would undo the removal made by an earlier case.
        if (std::filesystem::exists(pack))
            WriteFile(pack, "old");
        change();
        // Read after the change: for a lost file this is the missing state, which a new download
        // must differ from.
        const std::string before = ReadFile(pack);
        download();
        EXPECT_EQ(ReadFile(pack) != before, isDownloadedAgain);
    }

    // An update replaces the old version only when it is complete.
    const std::filesystem::path map = folder / "0000.kzz";
    const std::string oldMap = ReadFile(map), oldPack = ReadFile(pack), lateName = "UCC\\owned\\0001.kzz";
    // The handle follows from owner, name and contents, so it can be listed before the file has
    // been shared.
    const u64 late = online::GetFileHandle(publisherId, lateName, "new pack");
    const u64 update = Share(*publisher, "UCC\\owned\\context.context",
                             MakeContext("", {Share(*publisher, "UCC\\owned\\0000.kzz", "new map"), late}));
    publishList({locked, update, free});
    download();
    // The new map could be fetched but the new pack could not, so both old files stay, and the
    // download still reports that it is complete.
    EXPECT_EQ(std::pair(ReadFile(map), ReadFile(pack)), std::pair(oldMap, oldPack));
    EXPECT_FALSE(std::filesystem::exists(folder / "0000.kzz.arriving"));
    // Same name and contents, hence the handle that the context already lists. Nothing else has to
    // be published again.
    Share(*publisher, lateName, "new pack");
    Await([&] { return publisher->HasSentEverything(); });
    download();
    EXPECT_EQ(std::pair(ReadFile(map), ReadFile(pack)), std::pair("new map"s, "new pack"s));

    // The game was killed while it replaced the files, or before all had arrived.
    WriteFile(folder / "0001.kzz.arriving", "newer pack");
    WriteFile("UCC/free/0001.kzz.arriving", "first of several");
    // The context beside the arriving file marks this set as incomplete, so its file must not be
    // used. The folder of owned has no context, so there the replacement is finished.
    WriteFile("UCC/free/context.context", "");
    download();
    EXPECT_EQ(ReadFile(pack), "newer pack");
    EXPECT_NE(ReadFile("UCC/free/0001.kzz"), "first of several");
}

TEST_F(OnlineStorage, ADamagedStoreIsExplainedAndNobodyWaitsForIt) {
    const std::string damaged(5000, 'x');
    WriteFile(GetPlayerFolder() / "online.db", damaged);
    // Start waits until the manager is ready, so this also shows that the damage does not block
    // it.
    Start();
    EXPECT_THAT(std::string(gpOnlineManager->GetToldTexts().at(0)),
                testing::HasSubstr("online.db is damaged"));
    const Result saved = Transfer([](auto& storage) {
        const KZStream data;
        // The refusal comes twice: as the return value now and as a message later, for callers
        // that wait for one.
        EXPECT_FALSE(
            storage.StoreFileRemote("save", &data, nullptr, true, CloudUploadSuccess, CloudUploadFail));
    });
    EXPECT_EQ(saved.mType, CloudUploadFail);

    bool isComplete = false;
    Run([&] {
        Listen({UCCDownloadComplete}, [&](KZMessage*) { isComplete = true; });
        gpOnlineManager->GetDownloadableContent()->RequestDownload();
    });
    Await([&] { return isComplete; });
    // Stopping first lets the check below also catch anything written at shutdown.
    Stop();
    EXPECT_EQ(ReadFile(GetPlayerFolder() / "online.db"), damaged);
}
