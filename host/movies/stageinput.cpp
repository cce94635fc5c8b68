// Delivers mouse, keyboard and gamepad input to the display objects.

#include "host/movies/stage.h"
#include "host/movies/text.h"

#include <algorithm>
#include <utility>

namespace host::movies {

bool Stage::Send(DisplayObject& object, const char* handler, std::span<const Value> arguments,
                 Value* result) {
    bool hasHandler = false;
    mMachine->Call(object.scriptObject, handler, arguments, result, &hasHandler);
    return hasHandler;
}

DisplayObject* Stage::SendUp(DisplayObject* object, const char* handler, std::span<const Value> arguments) {
    while (object) {
        const Value kept = GetValue(*object); // keeps the object alive, whatever scripts do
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
    if (!object.visible || (!object.interactive && object.children.empty()))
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
    if (mPressed && !IsWithin(object, *mPressed))
        object = nullptr; // no other object reacts while the button is held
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
        mHasMouse = !event.isMouseHidden;
        if (mHasMouse)
            mMouse = GetViewMatrix().ApplyInverse({event.x, event.y});
        UpdateHover();
    }
    switch (event.type) {
        case InputEvent::MouseMove:
            if (mPressed)
                Send(*mPressed, "onDrag");
            else if (mHovered)
                Send(*mHovered, "onMove");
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
                UpdateHover();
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
    const Value kept = object ? GetValue(*object) : Value(); // ending text entry may remove it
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

void Stage::LetGo(DisplayObject& object) {
    if (!object.onStage)
        return;
    std::vector<i32> players;
    for (const auto& [player, focus] : mFocus)
        players.push_back(player);
    for (const i32 player : players) {
        if (IsWithin(GetFocus(player), object))
            SetFocus(player, nullptr);
    }
    if (IsWithin(mTyping, object))
        SetTyping(nullptr);
    if (IsWithin(mHovered, object))
        Send(*std::exchange(mHovered, nullptr), "onOut");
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

struct Place {
    Point center;
    Point reach; // half the width and height
};

Place GetPlace(const DisplayObject& object) {
    const Matrix matrix = object.GetStageMatrix();
    const Point from = matrix.Apply({0.0f, 0.0f});
    const Point to = matrix.Apply({object.width, object.height});
    return {{(from.x + to.x) / 2.0f, (from.y + to.y) / 2.0f},
            {std::abs(to.x - from.x) / 2.0f, std::abs(to.y - from.y) / 2.0f}};
}

// Returns the nearest object in the direction. Sideways distance counts for more than distance ahead, and
// objects that lie more to the side than ahead are ignored. Without a starting object, it returns the top
// left one.
DisplayObject* FindNeighbour(DisplayObject& container, const DisplayObject* from, u32 direction) {
    std::vector<DisplayObject*> candidates;
    CollectFocusable(container, candidates);
    DisplayObject* best = nullptr;
    f32 bestDistance = 1e30f;
    const Place start = from ? GetPlace(*from) : Place{{-1000.0f, -1000.0f}, {}};
    for (DisplayObject* candidate : candidates) {
        const Place place = GetPlace(*candidate);
        const Point way = {place.center.x - start.center.x, place.center.y - start.center.y};
        const bool isVertical = !from || direction < 2;
        const f32 ahead = (isVertical ? way.y : way.x) * (from && direction % 2 == 0 ? -1.0f : 1.0f);
        const f32 aside = std::abs(isVertical ? way.x : way.y);
        const f32 reach = isVertical ? start.reach.x + place.reach.x : start.reach.y + place.reach.y;
        if (from && aside - reach > ahead)
            continue;
        const f32 distance = from ? ahead + 3.0f * aside : 1000.0f * ahead + aside;
        if (candidate != from && ahead > 1.0f && distance < bestDistance) {
            best = candidate;
            bestDistance = distance;
        }
    }
    return best;
}

} // namespace

void Stage::Select(i32 player, DisplayObject& object, bool isPressed) {
    if (object.type == DisplayObject::Type::Input) {
        // Start text entry only when the key is released, or the field would receive that key as typed input.
        auto& input = static_cast<InputObject&>(object);
        if (std::exchange(input.isSelected, isPressed) && !isPressed)
            SetTyping(&input);
        return;
    }
    const Value argument = isPressed ? Value(player) : Value(true);
    SendUp(&object, isPressed ? "onPress" : "onRelease", {&argument, 1});
}

bool Stage::Navigate(i32 player, u32 direction, bool isPressed, DisplayObject& container) {
    constexpr u32 cSelect = 4;
    DisplayObject* focus = GetFocus(player);
    if (!IsWithin(focus, container) || !focus->IsShown())
        focus = nullptr;
    if (focus && focus->focusable) {
        const Value arguments[] = {i32(direction), isPressed, player};
        Value isTaken;
        Send(*focus, "onNavigate", arguments, &isTaken);
        if (isTaken.GetBool())
            return true;
        focus = GetFocus(player);
    }
    if (direction >= cSelect) {
        if (focus && focus->focusable)
            Select(player, *focus, isPressed);
        return focus != nullptr;
    }
    if (!isPressed)
        return focus != nullptr;
    DisplayObject* next = FindNeighbour(container, focus, direction);
    if (next)
        SetFocus(player, next);
    return next != nullptr;
}

} // namespace host::movies
