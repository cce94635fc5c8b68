#pragma once

// Wraps the script interpreter of one movie in C++ types. Only the files of this folder include it.

#include "host/movies/services.h"
#include "host/movies/value.h"

#include <duktape.h>

#include <set>
#include <vector>

namespace host::movies {

class DisplayObject;
class Stage;

// Names of members that scripts cannot see.
#define HIDDEN_OBJECT DUK_HIDDEN_SYMBOL("object")
#define HIDDEN_KIND DUK_HIDDEN_SYMBOL("kind")
#define HIDDEN_PLACE DUK_HIDDEN_SYMBOL("place")

class Machine {
public:
    Machine(Stage& stage, std::shared_ptr<Log> log);
    ~Machine();
    Machine(const Machine&) = delete;

    duk_context* GetContext() const { return mContext; }
    Stage& GetStage() const { return mStage; }
    Log& GetLog() const { return *mLog; }

    // Runs code that uses the interpreter, which must not be used anywhere else. If a script throws or runs
    // for too long, the code is aborted, the error is logged and the result is false.
    template <class Code>
    bool Run(Code&& code) {
        return RunProtected(
            [](duk_context*, void* data) -> duk_ret_t {
                (*static_cast<std::remove_reference_t<Code>*>(data))();
                return 0;
            },
            &code);
    }

    // Calls a function of an object, with the object as `this`. Returns false if the function is missing or
    // fails, and `hasFunction` tells which.
    bool Call(void* object, const char* name, std::span<const Value> arguments, Value* result,
              bool* hasFunction);

    // Logs a text, and where the running script is. Each text is logged once until ForgetReports, because a script may run
    // in every frame. Call Warn only inside Run.
    void Warn(const std::string& text);
    void ForgetReports() { mReports.clear(); }
    // What is logged from now on begins with this, such as "menu.gfx:12: ", until Run returns.
    void SetPlace(std::string place) { mPlace = std::move(place); }

    // Returns true if the last script ran for too long or took too much memory.
    bool WasExcessive() const { return mWasOverdue || mWasTooLarge; }

    // Frees the objects that scripts can no longer reach. Reference counting frees most of them anyway, but
    // not cycles.
    void CollectGarbage();
    // Returns true when so much may have piled up that collecting even more of it at once would delay a frame.
    bool HasMuchGarbage() const { return mAllocatedBytes > mCollectionThreshold; }

    // Call these only inside Run.
    void Push(const Value& value);
    Value Get(duk_idx_t index);

    Value CreateFunction(std::shared_ptr<FunctionHandler> handler);

    // Compiles a script as a function and leaves it on the stack. Errors name its file and line. Call it only
    // inside Run.
    void PushScript(std::string_view source, const std::string& url);

    // Counts memory that display objects take outside the interpreter. Taking more than a movie may have throws an error
    // in the script, so do that only inside Run.
    void CountMemory(size_t before, size_t now);

    // The clock runs only for scripts that do a lot in the interpreter's own functions.
    bool IsTimed() const { return mDeadline > 0.0; }
    void StopClock() { mDeadline = 0.0; }
    // Gives the running script more time, in seconds.
    void Allow(f64 seconds) { mDeadline += seconds; }

    // The interpreter calls the first two, and script object references call Release.
    bool IsOverdue() { return --mTimeLeft < 0 && Stop(); }
    bool IsNativeCodeOverdue();
    void Release(u32 slot) {
        mReferences[slot] = nullptr;
        mReleased.push_back(slot);
    }

    static Machine& Of(duk_context* context);
    // Returns the machine whose script runs on this thread, or null.
    static Machine* GetRunning();

private:
    static constexpr size_t cMuchGarbage = 1 << 20; // Collecting it takes about a millisecond.

    bool RunProtected(duk_safe_call_function code, void* data);
    bool Stop();
    void* Reallocate(void* block, size_t size);
    void ClearReleased();
    void ReportError();
    void Report(u32 id, const std::string& text);

    Stage& mStage;
    std::shared_ptr<Log> mLog;
    size_t mAllocatedBytes = 0;
    size_t mCollectionThreshold = cMuchGarbage;
    duk_context* mContext;
    std::vector<ScriptObject*> mReferences; // indexed by slot; each keeps its object alive
    std::vector<u32> mFreeSlots;
    std::vector<u32> mReleased; // slots to free when no script is running
    int mDepth = 0;
    int mTimeLeft = 0;   // in time-out checks
    f64 mDeadline = 0.0; // in seconds of this thread's work
    u32 mNumSteps = 0;   // of native code since it looked at the clock
    bool mWasOverdue = false;
    bool mWasTooLarge = false;
    size_t mMostBytes = 0; // that the running script may leave allocated
    std::string mPlace;
    std::set<size_t> mReports; // hashes, because a script may make up endless texts
};

// Keeps an object of the interpreter alive for a Value.
class ScriptObject {
public:
    ScriptObject(Machine* owner, void* object, u32 index, Value::Kind type)
        : machine(owner), heapObject(object), slot(index), kind(type) {}
    ~ScriptObject() {
        if (machine)
            machine->Release(slot);
    }
    ScriptObject(const ScriptObject&) = delete;

    Machine* machine; // null once the movie is gone
    void* heapObject;
    u32 slot;
    Value::Kind kind;
};

// Returns the display object of a script object, or null. Call it only inside Machine::Run.
DisplayObject* GetDisplayObject(duk_context* context, duk_idx_t index);

} // namespace host::movies
