/*
 * Reads queued files one at a time on its own thread and hands the results to the asset manager.
 * QueueRead adds a request under the mutex and wakes Run, which removes it and calls Serve with
 * the mutex released, so queueing does not wait for a read. RequestStop sets the flag that ends
 * Run and then joins the thread.
 */
#include "engine/assets/kzbackgroundfileloader.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/debug/kzlog.h"

#include <pthread.h>

KZBackgroundFileLoader::~KZBackgroundFileLoader() {
    RequestStop();
}

void KZBackgroundFileLoader::Initialize() {
    mThread = std::thread([this] { Run(); });
    pthread_setname_np(mThread.native_handle(), "FileLoader");
}

void KZBackgroundFileLoader::RequestStop() {
    {
        const std::lock_guard lock(mMutex);
        mStop = true;
    }
    mWake.notify_one();
    // The thread is not joinable if it was never started or was already joined, so the destructor
    // can follow an explicit call.
    if (mThread.joinable())
        mThread.join();
}

void KZBackgroundFileLoader::QueueRead(KZAsset* asset, const KZFileName& path,
                                       KZAllocationCategory category) {
    {
        const std::lock_guard lock(mMutex);
        mQueues[asset->GetPriority() > 0 ? 0 : 1].push_back({asset, path, category});
    }
    mWake.notify_one();
}

void KZBackgroundFileLoader::Run() {
    std::unique_lock lock(mMutex);
    for (;;) {
        mWake.wait(lock, [this] { return mStop || !mQueues[0].empty() || !mQueues[1].empty(); });
        if (mStop)
            return;
        // Queue 1 is served only while queue 0 is empty.
        std::deque<Request>& queue = mQueues[mQueues[0].empty() ? 1 : 0];
        Request request = std::move(queue.front());
        queue.pop_front();
        lock.unlock();
        Serve(request);
        lock.lock();
    }
}

void KZBackgroundFileLoader::Serve(const Request& request) {
    if (!request.mpAsset)
        return;
    KZStream* stream = KZStream::Create();
    const bool ok = stream->OpenAndReadAll(request.mPath, request.mCategory);
    stream->Close();
    stream->AddRef();
    if (gpJobQueue->BeginOutsideWork()) {
        // The pointer is tested again because the asset may have been deleted during the read.
        // Deletion is held off until EndOutsideWork.
        if (KZAsset* asset = request.mpAsset) {
            if (ok) {
                asset->SetStream(stream);
                gpAssetManager->OnAssetFileIOComplete(asset, true);
            } else {
                KZLogPrintf(KZLogCategory::FileLoader, KZLogLevel::Error, "Failed to read %s",
                            request.mPath.GetUtf8Ptr());
                gpAssetManager->OnAssetFileIOComplete(asset, asset->ReleaseStreamAndHandleFailure());
            }
        }
        gpJobQueue->EndOutsideWork();
    }
    stream->Release();
}
