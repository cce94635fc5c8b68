/*
 * Passes the program's calls on to the stage and to its script machine. Variables and functions
 * are found by walking a dotted path from the script's global object. Code that touches the
 * interpreter directly goes through Machine::Run, so that a script error is reported there and
 * does not reach the caller.
 */
#include "host/movies/movie.h"

#include "host/movies/stage.h"

namespace host::movies {

void Log::LogMessage(u32 id, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    LogMessageVarg(id, format, arguments);
    va_end(arguments);
}

Movie::Movie(std::unique_ptr<Stage> stage) : mStage(std::move(stage)) {}
// Defined here because the header only declares Stage, and deleting it needs the whole type.
Movie::~Movie() = default;

std::unique_ptr<Movie> Movie::Create(const Services& services, const std::string& url) {
    auto stage = std::make_unique<Stage>(services);
    if (!stage->Load(url))
        return nullptr;
    return std::unique_ptr<Movie>(new Movie(std::move(stage)));
}

void Movie::SetViewport(u32 width, u32 height, f32 pixelShape) {
    mStage->SetViewport(width, height, pixelShape);
}
void Movie::Advance(f32 seconds, u32 maxFrames) {
    mStage->Advance(seconds, maxFrames);
}
void Movie::HandleEvent(const InputEvent& event) {
    mStage->HandleEvent(event);
}
std::shared_ptr<Display> Movie::GetDisplay() const {
    return mStage->GetDisplay();
}
Point Movie::TranslateToScreen(Point stagePoint) const {
    return mStage->GetViewMatrix().Apply(stagePoint);
}

// Looks up one name per round: "root.Panel" reads root from the global object, then Panel from
// root. An empty path gives the global object itself. The result is overwritten even when this
// returns false.
bool Movie::GetVariable(const char* path, Value* result) const {
    Machine& machine = mStage->GetMachine();
    Value value;
    machine.Run([&] {
        duk_push_global_object(machine.GetContext());
        value = machine.Get(-1);
    });
    for (std::string_view rest = path; !rest.empty();) {
        const size_t dot = rest.find('.');
        Value member;
        value.GetMember(std::string(rest.substr(0, dot)).c_str(), &member);
        value = std::move(member);
        rest = dot == std::string_view::npos ? std::string_view() : rest.substr(dot + 1);
    }
    *result = std::move(value);
    return !result->IsUndefined();
}

// Splits at the last dot: "root.Panel.show" calls show on root.Panel. A name without a dot is
// called on the global object.
bool Movie::Invoke(const char* path, std::span<const Value> arguments, Value* result) const {
    const std::string_view whole = path;
    const size_t dot = whole.rfind('.');
    Value owner;
    GetVariable(dot == std::string_view::npos ? "" : std::string(whole.substr(0, dot)).c_str(), &owner);
    return owner.Invoke(dot == std::string_view::npos ? path : path + dot + 1, arguments, result);
}

// Machine::Get stores a reference to the object, which keeps it alive after Run has cleared the
// interpreter's stack.
Value Movie::CreateObject() {
    Machine& machine = mStage->GetMachine();
    Value object;
    machine.Run([&] {
        duk_push_object(machine.GetContext());
        object = machine.Get(-1);
    });
    return object;
}

Value Movie::CreateArray() {
    Machine& machine = mStage->GetMachine();
    Value array;
    machine.Run([&] {
        duk_push_array(machine.GetContext());
        array = machine.Get(-1);
    });
    return array;
}

Value Movie::CreateFunction(std::shared_ptr<FunctionHandler> handler) {
    return mStage->GetMachine().CreateFunction(std::move(handler));
}

void Movie::CollectGarbage() {
    mStage->GetMachine().CollectGarbage();
}

} // namespace host::movies
