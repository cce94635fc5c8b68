#include "host/movies/stage.h"

#include "host/movies/painter.h"
#include "host/movies/text.h"

#include <stb_image.h>

#include <algorithm>

namespace host::movies {

Stage::Stage(const Services& services)
    : mServices(services), mMachine(std::make_unique<Machine>(*this, services.log)) {
    if (!mServices.fonts)
        mServices.fonts = std::make_shared<Fonts>();
    DefineScriptFunctions(*this);
    mMachine->Run([&] {
        mRoot = &PushObject(*this, DisplayObject::Type::Clip);
        mRootValue = mMachine->Get(-1);
        duk_put_global_literal(mMachine->GetContext(), "root");
    });
    mRoot->onStage = true;
}

Stage::~Stage() {
    // Values of the interpreter go before it does.
    mLoads.clear();
    mTweens.clear();
}

bool Stage::Load(const std::string& url) {
    mUrl = url;
    return LoadInto(mRootValue, url);
}

void Stage::SetViewport(u32 width, u32 height) {
    if ((width == mPixelWidth && height == mPixelHeight) || width == 0 || height == 0)
        return;
    mPixelWidth = width;
    mPixelHeight = height;
    mAtlas.Clear();
    Changed();
}

Matrix Stage::GetViewMatrix() const {
    return {mPixelWidth / mWidth, 0.0f, 0.0f, mPixelHeight / mHeight, 0.0f, 0.0f};
}

bool Stage::Translate(const std::string& text, std::string& translated) {
    return mServices.translator && mServices.translator->Translate(text, translated);
}

// Movies

bool Stage::LoadInto(const Value& clip, const std::string& url) {
    const std::optional<File> file = mServices.files->OpenFile(url);
    if (!file) {
        mServices.log->LogMessage(LogGeneral | LogError, "%s: no such movie", url.c_str());
        return false;
    }
    duk_context* context = mMachine->GetContext();
    std::vector<std::string> libraries;
    std::string script;
    Value children;
    const bool isRead = mMachine->Run([&] {
        duk_push_lstring(context, reinterpret_cast<const char*>(file->data), file->size);
        duk_json_decode(context, -1);
        const Value document = mMachine->Get(-1);
        if (document.GetKind() != Value::Kind::Object)
            duk_type_error(context, "a movie must be one JSON object");
        Value value;
        Value element;
        if (clip.GetObject() == mRootValue.GetObject()) {
            if (document.GetMember("frameRate", &value))
                mFrameRate = std::clamp(f32(value.GetInt()), 1.0f, 240.0f);
            if (document.GetMember("stage", &value)) {
                value.GetElement(0, &element);
                mWidth = std::max(f32(element.GetInt()), 1.0f);
                value.GetElement(1, &element);
                mHeight = std::max(f32(element.GetInt()), 1.0f);
                mRoot->width = mWidth;
                mRoot->height = mHeight;
            }
        }
        document.GetMember("libraries", &value);
        for (u32 i = 0; value.GetElement(i, &element); ++i)
            libraries.push_back(ResolvePath(url, element.GetString()));
        if (document.GetMember("script", &value))
            script = ResolvePath(url, value.GetString());
        document.GetMember("children", &children);
    });
    if (!isRead) {
        mServices.log->LogMessage(LogParse | LogError, "%s: damaged, see above", url.c_str());
        return false;
    }

    for (const std::string& library : libraries) {
        if (std::find(mLibraries.begin(), mLibraries.end(), library) != mLibraries.end())
            continue;
        mLibraries.push_back(library);
        RunScript(library, {});
    }
    // One by one: what is wrong with one child does not keep the others away.
    Value child;
    for (u32 i = 0; children.GetElement(i, &child); ++i) {
        const bool isAdded = mMachine->Run([&] {
            mMachine->Push(clip);
            mMachine->Push(child);
            AddDescribed(context, -2, -1);
        });
        if (!isAdded)
            mServices.log->LogMessage(LogParse | LogError, "%s: child %u is incomplete, see above",
                                      url.c_str(), i);
    }
    if (DisplayObject* object = Find(clip))
        object->isMovie = true;
    if (!script.empty())
        RunScript(script, clip);
    return true;
}

void Stage::RunScript(const std::string& url, const Value& self) {
    const std::optional<File> file = mServices.files->OpenFile(url);
    if (!file) {
        mServices.log->LogMessage(LogGeneral | LogError, "%s: no such script", url.c_str());
        return;
    }
    mMachine->Run([&] {
        mMachine->PushScript(file->GetText(), url);
        mMachine->Push(self);
        duk_call_method(mMachine->GetContext(), 0);
    });
}

void Stage::RequestLoad(Value clip, const std::string& path, Value done) {
    mLoads.push_back({std::move(clip), ResolvePath(mUrl, path), std::move(done)});
}

void Stage::FinishLoads() {
    std::vector<PendingLoad> loads;
    loads.swap(mLoads);
    for (const PendingLoad& load : loads) {
        // The clip may have been taken off meanwhile.
        const DisplayObject* clip = Find(load.clip);
        if (!clip || !clip->onStage)
            continue;
        const Value isLoaded = LoadInto(load.clip, load.path);
        load.done.Call({&isLoaded, 1});
    }
}

std::shared_ptr<const Image> Stage::GetImage(const std::string& url) {
    std::weak_ptr<const Image>& known = mImages[url];
    if (std::shared_ptr<const Image> image = known.lock())
        return image;
    std::shared_ptr<const Image> image;
    if (url.starts_with("img://")) {
        if (mServices.images)
            image = mServices.images->CreateImage(url);
    } else if (const std::optional<File> file = mServices.files->OpenFile(ResolvePath(mUrl, url))) {
        int width = 0;
        int height = 0;
        int channels = 0;
        stbi_uc* pixels = stbi_load_from_memory(file->data, int(file->size), &width, &height, &channels, 4);
        if (pixels) {
            const u32* first = reinterpret_cast<const u32*>(pixels);
            image = std::make_shared<Image>(u32(width), u32(height),
                                            std::vector<u32>(first, first + size_t(width) * size_t(height)));
            stbi_image_free(pixels);
        }
    }
    if (!image)
        mServices.log->LogMessage(LogGeneral | LogWarning, "no image %s", url.c_str());
    known = image;
    return image;
}

// Display objects

void Stage::Enter(DisplayObject& object) {
    object.onStage = true;
    if (object.hasFrameHandler)
        mFrameHandlers.push_back(&object);
    for (DisplayObject* child : object.children)
        Enter(*child);
    Changed();
}

void Stage::Leave(DisplayObject& object) {
    object.onStage = false;
    std::replace(mFrameHandlers.begin(), mFrameHandlers.end(), &object, static_cast<DisplayObject*>(nullptr));
    std::erase_if(mFocus, [&](const auto& focus) { return focus.second == &object; });
    if (mHovered == &object)
        mHovered = nullptr;
    if (mPressed == &object)
        mPressed = nullptr;
    if (mTyping == &object)
        mTyping = nullptr;
    mHasLeftovers |= object.isMovie;
    for (DisplayObject* child : object.children)
        Leave(*child);
    Changed();
}

void Stage::SetFrameHandler(DisplayObject& object, bool hasOne) {
    if (hasOne == object.hasFrameHandler)
        return;
    object.hasFrameHandler = hasOne;
    if (!object.onStage)
        return;
    if (hasOne)
        mFrameHandlers.push_back(&object);
    else
        std::replace(mFrameHandlers.begin(), mFrameHandlers.end(), &object,
                     static_cast<DisplayObject*>(nullptr));
}

// Time

void Stage::Advance(f32 seconds, u32 maxFrames) {
    if (mIsAdvancing)
        return;
    mIsAdvancing = true;
    FinishLoads();
    AdvanceTweens(seconds);
    mFrameTime += seconds * mFrameRate;
    for (u32 frame = 0; mFrameTime > 0.999f; ++frame) {
        if (frame == maxFrames) {
            mFrameTime = 0.0f;
            break;
        }
        mFrameTime -= 1.0f;
        RunFrame();
    }
    if (std::exchange(mHasLeftovers, false))
        mMachine->CollectGarbage();
    if (mHasChanged) {
        UpdateHover();
        mHasChanged = false;
        Capture();
    }
    mIsAdvancing = false;
}

void Stage::StartTween(Value target, std::vector<Change> changes, f32 seconds, Value done) {
    for (const std::shared_ptr<Tween>& tween : mTweens) {
        if (!(tween->target == target) || tween->changes.empty())
            continue;
        std::erase_if(tween->changes, [&](const Change& old) {
            return std::any_of(changes.begin(), changes.end(),
                               [&](const Change& c) { return c.name == old.name; });
        });
        tween->isStopped |= tween->changes.empty();
    }
    mTweens.push_back(std::make_shared<Tween>(
        Tween{std::move(target), std::move(changes), 0.0f, seconds, std::move(done)}));
}

void Stage::StopTweens(const Value& target) {
    for (const std::shared_ptr<Tween>& tween : mTweens)
        tween->isStopped |= tween->target == target;
}

void Stage::AdvanceTweens(f32 seconds) {
    const std::vector<std::shared_ptr<Tween>> tweens = mTweens; // scripts may start and stop some meanwhile
    for (const std::shared_ptr<Tween>& tween : tweens) {
        if (tween->isStopped)
            continue;
        const DisplayObject* target = Find(tween->target);
        if (!target || !target->onStage) {
            tween->isStopped = true;
            continue;
        }
        tween->elapsed += seconds;
        const f32 rest = 1.0f - std::min(tween->elapsed / std::max(tween->seconds, 1e-6f), 1.0f);
        const f32 share = 1.0f - rest * rest * rest; // quick at first, then settling
        const std::vector<Change> changes = tween->changes;
        for (const Change& change : changes)
            tween->target.SetMember(change.name.c_str(), change.from + (change.to - change.from) * share);
        if (rest == 0.0f && !tween->isStopped) {
            tween->isStopped = true;
            tween->done.Call();
        }
    }
    std::erase_if(mTweens, [](const auto& tween) { return tween->isStopped; });
}

void Stage::RunFrame() {
    const size_t count = mFrameHandlers.size(); // those that are added meanwhile wait for the next frame
    for (size_t i = 0; i < count; ++i) {
        DisplayObject* object = mFrameHandlers[i];
        if (!object)
            continue;
        Send(*object, "onFrame");
        // It would hold up every frame from now on.
        if (mMachine->WasOverdue() && mFrameHandlers[i] == object)
            SetFrameHandler(*object, false);
    }
    std::erase(mFrameHandlers, nullptr);
}

void Stage::Capture() {
    constexpr u32 cMostPages = 4;
    if (mAtlas.GetPageCount() > cMostPages)
        mAtlas.Clear();
    const std::shared_ptr<const DrawList> last = mDisplay->GetNewest();
    auto list = std::make_shared<DrawList>();
    list->width = mPixelWidth;
    list->height = mPixelHeight;
    if (last) {
        list->vertices.reserve(last->vertices.size() * 5 / 4);
        list->indices.reserve(last->indices.size() * 5 / 4);
    }
    Painter(*list, mAtlas).Paint(*mRoot, GetViewMatrix(), 1.0f);
    mDisplay->Publish(std::move(list));
}

// Input

bool Stage::Send(DisplayObject& object, const char* handler, std::span<const Value> arguments,
                 Value* result) {
    bool hasHandler = false;
    mMachine->Call(object.scriptObject, handler, arguments, result, &hasHandler);
    return hasHandler;
}

DisplayObject* Stage::SendUp(DisplayObject* object, const char* handler, std::span<const Value> arguments) {
    while (object) {
        const Value kept = GetValue(*object); // whatever scripts do
        if (Send(*object, handler, arguments))
            return object->onStage ? object : nullptr;
        object = object->parent;
    }
    return nullptr;
}

Value Stage::GetValue(const DisplayObject& object) {
    Value value;
    mMachine->Run([&] {
        duk_push_heapptr(mMachine->GetContext(), object.scriptObject);
        value = mMachine->Get(-1);
    });
    return value;
}

DisplayObject* Stage::Find(const Value& value) {
    DisplayObject* object = nullptr;
    mMachine->Run([&] {
        mMachine->Push(value);
        object = GetDisplayObject(mMachine->GetContext(), -1);
    });
    return object;
}

namespace {

bool IsWithin(const DisplayObject* object, const DisplayObject& container) {
    while (object && object != &container)
        object = object->parent;
    return object != nullptr;
}

DisplayObject* FindAt(DisplayObject& object, Point point) {
    if (!object.visible)
        return nullptr;
    const Point local = object.GetMatrix().ApplyInverse(point);
    if (object.mask && !IsInside(object.mask->GetOutline({}), local))
        return nullptr;
    for (auto child = object.children.rbegin(); child != object.children.rend(); ++child) {
        if (DisplayObject* found = FindAt(**child, local))
            return found;
    }
    return object.interactive && object.Contains(local) ? &object : nullptr;
}

} // namespace

DisplayObject* Stage::FindUnderMouse() const {
    return mHasMouse ? FindAt(*mRoot, mMouse) : nullptr;
}

void Stage::UpdateHover() {
    DisplayObject* object = FindUnderMouse();
    if (object == mHovered)
        return;
    DisplayObject* last = std::exchange(mHovered, object);
    if (last)
        Send(*last, "onOut");
    if (mHovered && mHovered == object)
        Send(*object, "onOver");
}

void Stage::HandleEvent(const InputEvent& event) {
    if (event.type <= InputEvent::MouseWheel) {
        mMouse = GetViewMatrix().ApplyInverse({event.x, event.y});
        mHasMouse = true;
        UpdateHover();
    }
    switch (event.type) {
        case InputEvent::MouseMove:
            if (mPressed)
                Send(*mPressed, "onDrag");
            break;
        case InputEvent::MouseDown:
            mPressed = Press(FindUnderMouse());
            if (mTyping)
                mTyping->SetCaretAt(mTyping->GetStageMatrix().ApplyInverse(mMouse));
            break;
        case InputEvent::MouseUp:
            if (DisplayObject* released = std::exchange(mPressed, nullptr)) {
                const Value isInside = IsWithin(FindUnderMouse(), *released);
                Send(*released, "onRelease", {&isInside, 1});
            }
            break;
        case InputEvent::MouseWheel: {
            const Value delta = event.wheelDelta;
            SendUp(FindUnderMouse(), "onWheel", {&delta, 1});
            break;
        }
        case InputEvent::KeyDown:
            if (!mTyping)
                break;
            if (event.keyCode == '\r')
                Send(*mTyping, "onEnter");
            else if (mTyping->PressKey(event.keyCode))
                Send(*mTyping, "onChange");
            break;
        case InputEvent::Character:
            if (mTyping && mTyping->TypeCharacter(event.character))
                Send(*mTyping, "onChange");
            break;
        case InputEvent::KeyUp:
            break;
    }
}

DisplayObject* Stage::Press(DisplayObject* object) {
    const bool isInput = object && object->type == DisplayObject::Type::Input;
    SetTyping(isInput ? static_cast<InputObject*>(object) : nullptr);
    return isInput ? nullptr : SendUp(object, "onPress");
}

void Stage::SetTyping(InputObject* input) {
    if (input == mTyping)
        return;
    InputObject* last = std::exchange(mTyping, input);
    if (last) {
        last->SetTyping(false);
        Send(*last, "onTyping");
    }
    if (mTyping && mTyping == input) {
        mTyping->SetTyping(true);
        Send(*mTyping, "onTyping");
    }
}

DisplayObject* Stage::GetFocus(i32 player) const {
    const auto focus = mFocus.find(player);
    return focus == mFocus.end() ? nullptr : focus->second;
}

void Stage::SetFocus(i32 player, DisplayObject* object) {
    DisplayObject* last = GetFocus(player);
    if (object == last || (object && !object->onStage))
        return;
    const Value argument = player;
    if (object)
        mFocus[player] = object;
    else
        mFocus.erase(player);
    if (last)
        Send(*last, "onBlur", {&argument, 1});
    if (object && GetFocus(player) == object)
        Send(*object, "onFocus", {&argument, 1});
}

namespace {

void CollectFocusable(DisplayObject& object, std::vector<DisplayObject*>& found) {
    if (!object.visible)
        return;
    if (object.focusable)
        found.push_back(&object);
    for (DisplayObject* child : object.children)
        CollectFocusable(*child, found);
}

Point GetCenter(const DisplayObject& object) {
    return object.GetStageMatrix().Apply({object.width / 2.0f, object.height / 2.0f});
}

// The nearest object that way, where going sideways counts more than going on; without a start, the first in
// reading order.
DisplayObject* FindNeighbour(DisplayObject& container, const DisplayObject* from, u32 direction) {
    std::vector<DisplayObject*> candidates;
    CollectFocusable(container, candidates);
    DisplayObject* best = nullptr;
    f32 bestDistance = 1e30f;
    const Point start = from ? GetCenter(*from) : Point{-1000.0f, -1000.0f};
    for (DisplayObject* candidate : candidates) {
        const Point center = GetCenter(*candidate);
        const Point way = {center.x - start.x, center.y - start.y};
        const bool isVertical = !from || direction < 2;
        const f32 ahead = (isVertical ? way.y : way.x) * (from && direction % 2 == 0 ? -1.0f : 1.0f);
        const f32 aside = std::abs(isVertical ? way.x : way.y);
        const f32 distance = from ? ahead + 3.0f * aside : 1000.0f * ahead + aside;
        if (candidate != from && ahead > 1.0f && distance < bestDistance) {
            best = candidate;
            bestDistance = distance;
        }
    }
    return best;
}

} // namespace

bool Stage::Navigate(i32 player, u32 direction, bool isPressed, DisplayObject& container) {
    constexpr u32 cSelect = 4;
    DisplayObject* focus = GetFocus(player);
    if (!IsWithin(focus, container) || !focus->IsShown())
        focus = nullptr;
    if (focus) {
        const Value arguments[] = {i32(direction), isPressed};
        Value isTaken;
        Send(*focus, "onNavigate", arguments, &isTaken);
        if (isTaken.GetBool())
            return true;
        focus = GetFocus(player);
    }
    if (direction >= cSelect) {
        if (!focus)
            return false;
        if (isPressed) {
            Press(focus);
        } else {
            const Value isInside = true;
            SendUp(focus, "onRelease", {&isInside, 1});
        }
        return true;
    }
    if (!isPressed)
        return focus != nullptr;
    DisplayObject* next = FindNeighbour(container, focus, direction);
    if (next)
        SetFocus(player, next);
    return next != nullptr;
}

} // namespace host::movies
