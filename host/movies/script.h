#pragma once

// The script interpreter of one movie, behind C++ types. Only the files of this folder include it.

#include "host/movies/services.h"
#include "host/movies/value.h"

#include <duktape.h>

#include <vector>

namespace host::movies {

class DisplayObject;
class Stage;

// Names of members that scripts cannot see.
#define HIDDEN_OBJECT DUK_HIDDEN_SYMBOL("object")
#define HIDDEN_KIND DUK_HIDDEN_SYMBOL("kind")

class Machine {
public:
    Machine(Stage& stage, std::shared_ptr<Log> log);
    ~Machine();
    Machine(const Machine&) = delete;

    duk_context* GetContext() const { return mContext; }
    Stage& GetStage() const { return mStage; }
    Log& GetLog() const { return *mLog; }

    // Runs code that uses the interpreter. Whatever a script throws in it ends the code, is logged, and makes
    // the result false; so does a script that runs for too long. The interpreter may be used nowhere else.
    template <class Code>
    bool Run(Code&& code) {
        return RunProtected(
            [](duk_context*, void* data) -> duk_ret_t {
                (*static_cast<std::remove_reference_t<Code>*>(data))();
                return 0;
            },
            &code);
    }

    // Calls a function of an object, with the object as `this`. False when it has none of that name or it
    // failed; `hasFunction` tells which.
    bool Call(void* object, const char* name, std::span<const Value> arguments, Value* result,
              bool* hasFunction);

    // Whether the last script ran for too long.
    bool WasOverdue() const { return mWasOverdue; }

    // Frees what scripts no longer reach. Most goes without it, but not objects that refer to each other.
    void CollectGarbage();

    // Within Run.
    void Push(const Value& value);
    Value Get(duk_idx_t index);

    Value CreateFunction(std::shared_ptr<FunctionHandler> handler);

    // Compiles a script as a function, and leaves it on the stack; errors name its file and line. Within Run.
    void PushScript(std::string_view source, const std::string& url);

    // Called by the interpreter and by references.
    bool IsOverdue() { return --mTimeLeft < 0; }
    void Release(u32 slot) {
        mReferences[slot] = nullptr;
        mReleased.push_back(slot);
    }

    static Machine& Of(duk_context* context);

private:
    bool RunProtected(duk_safe_call_function code, void* data);
    void* Reallocate(void* block, size_t size);
    void ClearReleased();
    void ReportError();

    Stage& mStage;
    std::shared_ptr<Log> mLog;
    size_t mAllocatedBytes = 0;
    duk_context* mContext;
    std::vector<ScriptObject*> mReferences; // by slot; each keeps its object alive
    std::vector<u32> mFreeSlots;
    std::vector<u32> mReleased; // slots to free when no script is running
    int mDepth = 0;
    int mTimeLeft = 0;
    bool mWasOverdue = false;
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

// The display object behind a script object, or null. Within Run.
DisplayObject* GetDisplayObject(duk_context* context, duk_idx_t index);

} // namespace host::movies
