#pragma once

// The thread that reads loose files for the asset manager, which owns it. Assets with a priority are read
// before all others. Results are never handed over during the End Frame job, which deletes objects.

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
    // Waits for the current read and drops the queued ones.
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
    std::deque<Request> mQueues[2]; // requests with a priority, then those without
    bool mStop = false;

    KZ_CLASS(KZBackgroundFileLoader, KZTypedClass)
};
