#include "host/movies/script.h"

#include "host/movies/stage.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <ctime>
#include <limits>
#include <utility>

using host::movies::Machine;

extern "C" int MoviesScriptIsOverdue(void* machine) {
    return static_cast<Machine*>(machine)->IsOverdue();
}

extern "C" int MoviesNativeCodeIsOverdue() {
    Machine* machine = Machine::GetRunning();
    return machine && machine->IsNativeCodeOverdue();
}

extern "C" int MoviesCompare(const void* first, const void* second, size_t size) {
    constexpr size_t cLong = 256; // Shorter texts are found soon enough.
    if (size >= cLong && MoviesNativeCodeIsOverdue())
        duk_range_error(Machine::GetRunning()->GetContext(), "execution timeout");
    return std::memcmp(first, second, size);
}

#include <malloc.h>

namespace host::movies {

namespace {

// The number of time-out checks that a script may pass. They are about 260,000 instructions apart, so the
// limit is about half a second of work and does not depend on how busy the machine is.
constexpr int cMaxTime = 100;
// The interpreter's own functions pass no time-out checks, so their work is measured in seconds.
constexpr f64 cMostNativeSeconds = 1.0;
// Looking at the clock takes longer than most calls of a script, so it is first done after so many steps, and then again
// after as many.
constexpr u32 cStepsPerLook = 64;
// A script that was stopped may still clean up for so long, for instance to show that a screen is broken.
constexpr int cCleanUpTime = 20;
constexpr f64 cCleanUpSeconds = 0.2;

// What a movie may take, with its display objects. A script that exceeds this is stopped. Scripts that run later, perhaps to
// close the screen that takes so much, may still take a little more.
constexpr size_t cMostBytes = 64 << 20, cFreshBytes = 4 << 20;
// Beyond this, memory is refused. That is slow, because the interpreter then searches for garbage again and again.
constexpr size_t cHardLimit = 96 << 20;

thread_local Machine* tRunning = nullptr;

// Returns the seconds that this thread has worked. Other programs do not count.
f64 GetWorkTime() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<f64>(time.tv_sec) + static_cast<f64>(time.tv_nsec) * 1e-9;
}

#define HIDDEN_REFERENCES DUK_HIDDEN_SYMBOL("references")
#define HIDDEN_HANDLER DUK_HIDDEN_SYMBOL("handler")

[[noreturn]] void HandleFatalError(void*, const char* message) {
    std::fprintf(stderr, "script interpreter: %s\n", message);
    std::abort();
}

// The native side of a script function that calls the program. `function` distinguishes it from objects that
// inherit from it.
struct NativeFunction {
    std::shared_ptr<FunctionHandler> handler;
    void* function;
};

duk_ret_t DeleteFunction(duk_context* context) {
    duk_get_prop_literal(context, 0, HIDDEN_HANDLER);
    auto* native = static_cast<NativeFunction*>(duk_get_pointer(context, -1));
    if (native && native->function == duk_get_heapptr(context, 0))
        delete native;
    return 0;
}

duk_ret_t CallHandler(duk_context* context) {
    Machine& machine = Machine::Of(context);
    const duk_idx_t count = duk_get_top(context);
    duk_push_current_function(context);
    duk_get_prop_literal(context, -1, HIDDEN_HANDLER);
    const auto handler =
        static_cast<NativeFunction*>(duk_get_pointer(context, -1))->handler; // keeps it alive
    duk_push_this(context);
    const Value self = machine.Get(-1);
    std::vector<Value> arguments;
    for (duk_idx_t i = 0; i < count; ++i)
        arguments.push_back(machine.Get(i));
    Value result;
    // The script does not answer for the program's work.
    const f64 begin = machine.IsTimed() ? GetWorkTime() : 0.0;
    handler->Call({&result, self, arguments});
    if (begin > 0.0)
        machine.Allow(GetWorkTime() - begin);
    else
        machine.StopClock();
    machine.Push(result);
    return 1;
}

// Removes the C++ frames from an error's stack trace.
std::string KeepScriptLines(std::string_view trace) {
    std::string kept(trace.substr(0, trace.find('\n')));
    for (size_t at = kept.size(); at < trace.size();) {
        const size_t end = std::min(trace.find('\n', at + 1), trace.size());
        const std::string_view line = trace.substr(at, end - at);
        const bool isNative = line.find(".c:") != line.npos || line.find(".cpp:") != line.npos;
        if (!isNative && line.find("()") == line.npos)
            kept += line.substr(0, line.rfind(')') + 1);
        at = end;
    }
    return kept;
}

} // namespace

Machine::Machine(Stage& stage, std::shared_ptr<Log> log) : mStage(stage), mLog(std::move(log)) {
    mContext = duk_create_heap(
        [](void* machine, duk_size_t size) {
            return static_cast<Machine*>(machine)->Reallocate(nullptr, size);
        },
        [](void* machine, void* block, duk_size_t size) {
            return static_cast<Machine*>(machine)->Reallocate(block, size);
        },
        [](void* machine, void* block) { static_cast<Machine*>(machine)->Reallocate(block, 0); }, this,
        HandleFatalError);
    Run([&] {
        duk_push_heap_stash(mContext);
        duk_push_array(mContext);
        duk_put_prop_literal(mContext, -2, HIDDEN_REFERENCES);
        duk_pop(mContext);
    });
}

// Refusing an allocation makes the interpreter throw an error in the script that requested it.
void* Machine::Reallocate(void* block, size_t size) {
    const size_t others = mAllocatedBytes - malloc_usable_size(block);
    if (size == 0) {
        std::free(block);
        mAllocatedBytes = others;
        return nullptr;
    }
    if (others + size > mMostBytes) {
        mWasTooLarge = true;
        mTimeLeft = -1;
        mNumSteps = cStepsPerLook;
    }
    void* moved = others + size <= cHardLimit ? std::realloc(block, size) : nullptr;
    if (moved)
        mAllocatedBytes = others + malloc_usable_size(moved);
    return moved;
}

Machine::~Machine() {
    for (ScriptObject* reference : mReferences) {
        if (reference)
            reference->machine = nullptr;
    }
    duk_destroy_heap(mContext);
}

Machine& Machine::Of(duk_context* context) {
    duk_memory_functions functions;
    duk_get_memory_functions(context, &functions);
    return *static_cast<Machine*>(functions.udata);
}

Machine* Machine::GetRunning() {
    return tRunning;
}

void Machine::CountMemory(size_t before, size_t now) {
    if (now > before && mAllocatedBytes + now - before > mMostBytes) {
        mWasTooLarge = true;
        duk_range_error(mContext, "the movie takes too much memory");
    }
    mAllocatedBytes += now - before;
}

bool Machine::IsNativeCodeOverdue() {
    // Not every step of an overdue script fails, because collecting garbage takes steps too, and would become very slow.
    if (mNumSteps++ < cStepsPerLook)
        return false;
    mNumSteps = 0;
    if (!IsTimed())
        mDeadline = GetWorkTime() + cMostNativeSeconds;
    else if (mTimeLeft >= 0 && GetWorkTime() > mDeadline)
        mTimeLeft = -1;
    return mTimeLeft < 0 && Stop();
}

// Returns true, which throws an error in the script. A script that goes on after it has caught the error is stopped again
// and again until it has ended.
bool Machine::Stop() {
    if (!std::exchange(mWasOverdue, true)) {
        mMostBytes = std::max(mMostBytes, mAllocatedBytes + cFreshBytes);
        mTimeLeft = cCleanUpTime;
        mDeadline = GetWorkTime() + cCleanUpSeconds;
    }
    return true;
}

bool Machine::RunProtected(duk_safe_call_function code, void* data) {
    if (mDepth == 0) {
        mTimeLeft = cMaxTime;
        mNumSteps = 0;
        StopClock();
        mWasOverdue = mWasTooLarge = false;
        mPlace.clear();
        mMostBytes = std::max(cMostBytes, mAllocatedBytes + cFreshBytes);
        if (!mReleased.empty())
            ClearReleased();
    }
    ++mDepth;
    Machine* const outer = std::exchange(tRunning, this);
    const bool isDone = duk_safe_call(mContext, code, data, 0, 1) == DUK_EXEC_SUCCESS;
    tRunning = nullptr; // An overdue script could not be reported otherwise.
    if (!isDone)
        ReportError();
    duk_pop(mContext);
    tRunning = outer;
    --mDepth;
    return isDone;
}

void Machine::ReportError() {
    // The stack trace gives the error, the file and the line. Reading it may itself fail.
    const auto getTrace = [](duk_context* context, void*) -> duk_ret_t {
        if (duk_is_error(context, -1))
            duk_get_prop_literal(context, -1, "stack");
        duk_to_string(context, -1);
        return 1;
    };
    duk_dup_top(mContext);
    duk_safe_call(mContext, getTrace, nullptr, 1, 1);
    const char* trace = duk_get_string(mContext, -1);
    std::string text = trace ? KeepScriptLines(trace) : "unknown error";
    if (mWasOverdue && text.starts_with("RangeError")) // which says where the interpreter noticed it
        text.replace(0, text.find('\n'),
                     mWasTooLarge ? "the movie takes too much memory" : "the script has run for too long");
    Report(LogScript | LogError, text);
    duk_pop(mContext);
}

void Machine::Warn(const std::string& text) {
    duk_push_error_object(mContext, DUK_ERR_ERROR, "%s", text.c_str());
    duk_get_prop_literal(mContext, -1, "stack");
    const std::string trace = KeepScriptLines(duk_safe_to_string(mContext, -1));
    duk_pop_2(mContext);
    Report(LogParse | LogWarning, text + trace.substr(std::min(trace.find('\n'), trace.size())));
}

void Machine::Report(u32 id, const std::string& text) {
    constexpr size_t cMostReports = 1000;
    if (mReports.size() == cMostReports)
        mReports.clear();
    if (mReports.insert(std::hash<std::string>()(mPlace + text)).second)
        mLog->LogMessage(id, "%s%s", mPlace.c_str(), text.c_str());
}

void Machine::ClearReleased() {
    const auto clear = [](duk_context* context, void* data) -> duk_ret_t {
        auto& machine = *static_cast<Machine*>(data);
        duk_push_heap_stash(context);
        duk_get_prop_literal(context, -1, HIDDEN_REFERENCES);
        while (!machine.mReleased.empty()) { // clearing one may release more
            const u32 slot = machine.mReleased.back();
            machine.mReleased.pop_back();
            duk_push_undefined(context);
            duk_put_prop_index(context, -2, slot);
            machine.mFreeSlots.push_back(slot);
        }
        return 0;
    };
    duk_safe_call(mContext, clear, this, 0, 0);
}

void Machine::CollectGarbage() {
    Run([&] {
        // The first round runs the finalisers, and the second frees their objects.
        duk_gc(mContext, 0);
        duk_gc(mContext, 0);
    });
    mCollectionThreshold = mAllocatedBytes + std::max(mAllocatedBytes, cMuchGarbage);
}

bool Machine::Call(void* object, const char* name, std::span<const Value> arguments, Value* result,
                   bool* hasFunction) {
    *hasFunction = false;
    return Run([&] {
               duk_push_heapptr(mContext, object);
               duk_get_prop_string(mContext, -1, name);
               *hasFunction = duk_is_function(mContext, -1);
               if (!*hasFunction)
                   return;
               duk_dup(mContext, -2);
               duk_require_stack(mContext, duk_idx_t(arguments.size()));
               for (const Value& argument : arguments)
                   Push(argument);
               duk_call_method(mContext, duk_idx_t(arguments.size()));
               if (result)
                   *result = Get(-1);
           }) &&
           *hasFunction;
}

void Machine::Push(const Value& value) {
    switch (value.GetKind()) {
        case Value::Kind::Undefined:
            return duk_push_undefined(mContext);
        case Value::Kind::Boolean:
            return duk_push_boolean(mContext, value.GetBool());
        case Value::Kind::Int:
            return duk_push_int(mContext, value.GetInt());
        case Value::Kind::UInt:
            return duk_push_uint(mContext, value.GetUInt());
        case Value::Kind::Number:
            return duk_push_number(mContext, value.GetNumber());
        case Value::Kind::String: {
            // The interpreter treats text that begins with one of these bytes, which is invalid UTF-8, as a
            // hidden name.
            const std::string& text = value.GetString();
            const u8 first = text.empty() ? 0 : u8(text[0]);
            if (first == 0xFF || (first >= 0x80 && first < 0xC0)) {
                const std::string repaired = "?" + text.substr(1);
                duk_push_lstring(mContext, repaired.data(), repaired.size());
                return;
            }
            duk_push_lstring(mContext, text.data(), text.size());
            return;
        }
        default:
            if (value.GetObject()->machine == this)
                duk_push_heapptr(mContext, value.GetObject()->heapObject);
            else
                duk_push_undefined(mContext);
    }
}

Value Machine::Get(duk_idx_t index) {
    switch (duk_get_type(mContext, index)) {
        case DUK_TYPE_BOOLEAN:
            return bool(duk_get_boolean(mContext, index));
        case DUK_TYPE_NUMBER: {
            const f64 number = duk_get_number(mContext, index);
            const bool isInt = number >= std::numeric_limits<i32>::min() &&
                               number <= std::numeric_limits<i32>::max() && number == std::trunc(number);
            return isInt ? Value(i32(number)) : Value(number);
        }
        case DUK_TYPE_STRING: {
            size_t size = 0;
            const char* text = duk_get_lstring(mContext, index, &size);
            return duk_is_symbol(mContext, index) ? Value() : Value(std::string(text, size));
        }
        case DUK_TYPE_OBJECT:
            break;
        default:
            return {};
    }

    index = duk_normalize_index(mContext, index);
    Value::Kind kind = Value::Kind::Object;
    if (duk_is_array(mContext, index)) {
        kind = Value::Kind::Array;
    } else if (duk_is_function(mContext, index)) {
        kind = Value::Kind::Function;
    } else if (GetDisplayObject(mContext, index)) {
        kind = Value::Kind::Display;
    } else if (duk_get_prop_literal(mContext, index, HIDDEN_KIND)) {
        // The script chose the number's kind with int(x), uint(x) or num(x).
        const auto chosen = Value::Kind(duk_get_int(mContext, -1));
        duk_pop(mContext);
        duk_dup(mContext, index);
        const f64 number = duk_to_number(mContext, -1);
        const i32 whole = duk_to_int32(mContext, -1);
        duk_pop(mContext);
        return chosen == Value::Kind::Int    ? Value(whole)
               : chosen == Value::Kind::UInt ? Value(u32(whole))
                                             : number;
    } else {
        duk_pop(mContext);
    }

    u32 slot = u32(mReferences.size());
    if (mFreeSlots.empty()) {
        mReferences.push_back(nullptr);
    } else {
        slot = mFreeSlots.back();
        mFreeSlots.pop_back();
    }
    duk_push_heap_stash(mContext);
    duk_get_prop_literal(mContext, -1, HIDDEN_REFERENCES);
    duk_dup(mContext, index);
    duk_put_prop_index(mContext, -2, slot);
    duk_pop_2(mContext);
    auto object = std::make_shared<ScriptObject>(this, duk_get_heapptr(mContext, index), slot, kind);
    mReferences[slot] = object.get();
    return Value(std::move(object));
}

void Machine::PushScript(std::string_view source, const std::string& url) {
    // The prefix has no line break, so that line numbers match the file.
    const std::string code = "function () {'use strict'; " + std::string(source) + "\n}";
    duk_push_lstring(mContext, url.data(), url.size());
    duk_compile_lstring_filename(mContext, DUK_COMPILE_FUNCTION, code.data(), code.size());
}

Value Machine::CreateFunction(std::shared_ptr<FunctionHandler> handler) {
    Value function;
    Run([&] {
        duk_push_c_function(mContext, CallHandler, DUK_VARARGS);
        duk_push_pointer(mContext, new NativeFunction{std::move(handler), duk_get_heapptr(mContext, -1)});
        duk_put_prop_literal(mContext, -2, HIDDEN_HANDLER);
        duk_push_c_function(mContext, DeleteFunction, 1);
        duk_set_finalizer(mContext, -2);
        function = Get(-1);
    });
    return function;
}

} // namespace host::movies
