#pragma once

// The thread that reads loose files for the asset manager, which owns it. Requests of assets with a priority
// are served before all others. What a read found reaches the asset and the manager between two frames' ends,
// never while End Frame deletes objects.

#include "engine/allocator/kzcontainers.h"
#include "engine/fileio/kzfilename.h"
#include "engine/fileio/kzserializable.h"
#include "engine/utilities/kzsafeptr.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

class KZAsset;

class KZBackgroundFileLoader : public KZTypedClass {
public:
    ~KZBackgroundFileLoader() override;

    // Starts the thread.
    void Initialize() override;
    // Waits for the read in hand and drops the rest.
    void RequestStop();

    void QueueRead(KZAsset* asset, const KZFileName& path, KZAllocationCategory category);

private:
    struct Request {
        KZSafePtr<KZAsset> mpAsset;
        KZFileName mPath;
        KZAllocationCategory mCategory;
    };

    void Run();
    static void Serve(const Request& request);

    std::thread mThread;
    std::mutex mMutex;
    std::condition_variable mWake;
    std::deque<Request> mQueues[2]; // with priority, without
    bool mStop = false;

    KZ_CLASS(KZBackgroundFileLoader, KZTypedClass)
};
