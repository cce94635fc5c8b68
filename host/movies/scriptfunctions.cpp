// What scripts find in the interpreter: the members of display objects and the global functions.

#include "host/movies/stage.h"
#include "host/movies/text.h"

#include <algorithm>
#include <cmath>

namespace host::movies {

namespace {

#define HIDDEN_CHILDREN DUK_HIDDEN_SYMBOL("children")
#define HIDDEN_FRAME_HANDLER DUK_HIDDEN_SYMBOL("onFrame")
#define HIDDEN_PROTOTYPES DUK_HIDDEN_SYMBOL("prototypes")

using Type = DisplayObject::Type;

constexpr const char* cTypeNames[] = {"clip", "shape", "image", "text", "input"};

// More nesting than any screen needs; the tree is walked recursively.
constexpr u32 cMostDepth = 100;

DisplayObject& RequireObject(duk_context* context, duk_idx_t index) {
    DisplayObject* object = GetDisplayObject(context, index);
    if (!object)
        duk_type_error(context, "not a display object");
    return *object;
}

DisplayObject& GetThis(duk_context* context) {
    duk_push_this(context);
    DisplayObject& object = RequireObject(context, -1);
    duk_pop(context);
    return object;
}

void PushObject(duk_context* context, const DisplayObject* object) {
    if (object)
        duk_push_heapptr(context, object->scriptObject);
    else
        duk_push_null(context);
}

// Reading and writing members of C++ objects by their type

void Read(duk_context* context, duk_idx_t index, f32& value) {
    const f64 number = duk_to_number(context, index);
    if (!std::isfinite(number) || std::abs(number) > 1e9)
        duk_type_error(context, "a number is needed, not %s", duk_safe_to_string(context, index));
    value = f32(number);
}

void Read(duk_context* context, duk_idx_t index, bool& value) {
    value = duk_to_boolean(context, index);
}
void Read(duk_context* context, duk_idx_t index, std::string& value) {
    value = duk_safe_to_string(context, index);
}

// Colours are "#RRGGBB", "#RRGGBBAA" or the number 0xRRGGBB.
void Read(duk_context* context, duk_idx_t index, u32& color) {
    if (duk_is_number(context, index))
        color = __builtin_bswap32(duk_get_uint(context, index) << 8 | 0xFF);
    else if (!ReadColor(duk_safe_to_string(context, index), color))
        duk_type_error(context, "%s is no colour", duk_safe_to_string(context, index));
}

constexpr const char* cAlignmentNames[] = {"start", "center", "end"};

void Read(duk_context* context, duk_idx_t index, Alignment& value) {
    const std::string_view name = duk_safe_to_string(context, index);
    const auto found = std::find(std::begin(cAlignmentNames), std::end(cAlignmentNames), name);
    if (found == std::end(cAlignmentNames))
        duk_type_error(context, "alignment is start, center or end, not %s",
                       duk_safe_to_string(context, index));
    value = Alignment(found - cAlignmentNames);
}

void Push(duk_context* context, f32 value) {
    duk_push_number(context, value);
}
void Push(duk_context* context, bool value) {
    duk_push_boolean(context, value);
}
void Push(duk_context* context, const std::string& value) {
    duk_push_lstring(context, value.data(), value.size());
}
void Push(duk_context* context, u32 color) {
    duk_push_sprintf(context, "#%08X", __builtin_bswap32(color));
}
void Push(duk_context* context, Alignment value) {
    duk_push_string(context, cAlignmentNames[u32(value)]);
}

// Accessors

struct Property {
    const char* name;
    void (*get)(duk_context* context, DisplayObject& object);
    void (*set)(duk_context* context, DisplayObject& object); // the value lies at index 0; null: read only
};

template <class Object, auto Member, auto AfterChange>
constexpr Property Make(const char* name) {
    return {name,
            [](duk_context* context, DisplayObject& object) {
                Push(context, static_cast<Object&>(object).*Member);
            },
            [](duk_context* context, DisplayObject& object) {
                auto& target = static_cast<Object&>(object);
                auto value = target.*Member;
                Read(context, 0, value);
                if (value == target.*Member)
                    return;
                target.*Member = value;
                (target.*AfterChange)();
            }};
}

Figure ReadFigure(duk_context* context, duk_idx_t index);

const Property cDisplayProperties[] = {
    Make<DisplayObject, &DisplayObject::x, &DisplayObject::Changed>("x"),
    Make<DisplayObject, &DisplayObject::y, &DisplayObject::Changed>("y"),
    Make<DisplayObject, &DisplayObject::scaleX, &DisplayObject::Changed>("scaleX"),
    Make<DisplayObject, &DisplayObject::scaleY, &DisplayObject::Changed>("scaleY"),
    Make<DisplayObject, &DisplayObject::rotation, &DisplayObject::Changed>("rotation"),
    Make<DisplayObject, &DisplayObject::alpha, &DisplayObject::Changed>("alpha"),
    Make<DisplayObject, &DisplayObject::visible, &DisplayObject::Changed>("visible"),
    Make<DisplayObject, &DisplayObject::interactive, &DisplayObject::Changed>("interactive"),
    Make<DisplayObject, &DisplayObject::focusable, &DisplayObject::Changed>("focusable"),
    Make<DisplayObject, &DisplayObject::width, &DisplayObject::Resized>("width"),
    Make<DisplayObject, &DisplayObject::height, &DisplayObject::Resized>("height"),
    {"mask",
     [](duk_context* context, DisplayObject& object) { duk_push_boolean(context, object.mask != nullptr); },
     [](duk_context* context, DisplayObject& object) {
         object.mask = duk_is_object(context, 0) ? std::make_unique<Figure>(ReadFigure(context, 0)) : nullptr;
         object.Changed();
     }},
    {"parent", [](duk_context* context, DisplayObject& object) { PushObject(context, object.parent); },
     nullptr},
    {"onStage",
     [](duk_context* context, DisplayObject& object) { duk_push_boolean(context, object.onStage); }, nullptr},
    {"mouseX",
     [](duk_context* context, DisplayObject& object) {
         Push(context, object.GetStageMatrix().ApplyInverse(object.stage.GetMouse()).x);
     },
     nullptr},
    {"mouseY",
     [](duk_context* context, DisplayObject& object) {
         Push(context, object.GetStageMatrix().ApplyInverse(object.stage.GetMouse()).y);
     },
     nullptr},
    {"onFrame",
     [](duk_context* context, DisplayObject& object) {
         PushObject(context, &object);
         duk_get_prop_literal(context, -1, HIDDEN_FRAME_HANDLER);
     },
     [](duk_context* context, DisplayObject& object) {
         const bool hasOne = duk_is_function(context, 0);
         PushObject(context, &object);
         duk_dup(context, 0);
         duk_put_prop_literal(context, -2, HIDDEN_FRAME_HANDLER);
         object.stage.SetFrameHandler(object, hasOne);
     }},
};

const Property cClipProperties[] = {
    {"children",
     [](duk_context* context, DisplayObject& object) {
         duk_push_array(context);
         for (u32 i = 0; i < object.children.size(); ++i) {
             PushObject(context, object.children[i]);
             duk_put_prop_index(context, -2, i);
         }
     },
     nullptr},
};

const Property cImageProperties[] = {
    {"source",
     [](duk_context* context, DisplayObject& object) {
         Push(context, static_cast<ImageObject&>(object).source);
     },
     [](duk_context* context, DisplayObject& object) {
         auto& image = static_cast<ImageObject&>(object);
         std::string source;
         Read(context, 0, source);
         if (source == image.source)
             return;
         image.image = source.empty() ? nullptr : object.stage.GetImage(source);
         image.source = std::move(source);
         image.Reshape();
     }},
    Make<ImageObject, &ImageObject::color, &ImageObject::Reshape>("color"),
};

template <bool IsPlain>
constexpr Property MakeText(const char* name) {
    return {name,
            [](duk_context* context, DisplayObject& object) {
                Push(context, static_cast<TextObject&>(object).GetText());
            },
            [](duk_context* context, DisplayObject& object) {
                size_t size = 0;
                const char* text = duk_to_lstring(context, 0, &size);
                static_cast<TextObject&>(object).SetText({text, size}, IsPlain || object.type == Type::Input);
            }};
}

const Property cTextProperties[] = {
    MakeText<false>("text"),
    MakeText<true>("plainText"),
    Make<TextObject, &TextObject::font, &TextObject::Relayout>("font"),
    Make<TextObject, &TextObject::size, &TextObject::Relayout>("size"),
    Make<TextObject, &TextObject::color, &TextObject::Relayout>("color"),
    Make<TextObject, &TextObject::isBold, &TextObject::Relayout>("bold"),
    Make<TextObject, &TextObject::isWrapped, &TextObject::Relayout>("wrap"),
    Make<TextObject, &TextObject::alignment, &TextObject::Relayout>("align"),
    Make<TextObject, &TextObject::verticalAlignment, &TextObject::Relayout>("verticalAlign"),
    {"textWidth",
     [](duk_context* context, DisplayObject& object) {
         Push(context, static_cast<TextObject&>(object).GetTextWidth());
     },
     nullptr},
    {"textHeight",
     [](duk_context* context, DisplayObject& object) {
         Push(context, static_cast<TextObject&>(object).GetTextHeight());
     },
     nullptr},
};

const Property cInputProperties[] = {
    {"maxLength",
     [](duk_context* context, DisplayObject& object) {
         duk_push_uint(context, static_cast<InputObject&>(object).maxLength);
     },
     [](duk_context* context, DisplayObject& object) {
         static_cast<InputObject&>(object).maxLength = duk_to_uint(context, 0);
     }},
    {"typing",
     [](duk_context* context, DisplayObject& object) {
         duk_push_boolean(context, object.stage.GetTyping() == &object);
     },
     [](duk_context* context, DisplayObject& object) {
         const bool isTyping = object.stage.GetTyping() == &object;
         if (duk_to_boolean(context, 0) != isTyping && object.onStage)
             object.stage.SetTyping(isTyping ? nullptr : static_cast<InputObject*>(&object));
     }},
};

// The accessors of each prototype, and which objects they may touch.
struct PropertyTable {
    std::span<const Property> properties;
    u32 types; // a bit for each Type

    bool Accepts(Type type) const { return types >> u32(type) & 1; }
};

constexpr u32 GetBit(Type type) {
    return 1u << u32(type);
}

const PropertyTable cTables[] = {
    {cDisplayProperties, ~0u},
    {cClipProperties, ~0u},
    {cImageProperties, GetBit(Type::Image)},
    {cTextProperties, GetBit(Type::Text) | GetBit(Type::Input)},
    {cInputProperties, GetBit(Type::Input)},
};

const Property& GetCurrentProperty(duk_context* context, const DisplayObject& object) {
    const u32 magic = u32(duk_get_current_magic(context));
    const PropertyTable& table = cTables[magic >> 8];
    if (!table.Accepts(object.type))
        duk_type_error(context, "a display object of another type");
    return table.properties[magic & 0xFF];
}

duk_ret_t GetProperty(duk_context* context) {
    DisplayObject& object = GetThis(context);
    GetCurrentProperty(context, object).get(context, object);
    return 1;
}

duk_ret_t SetProperty(duk_context* context) {
    DisplayObject& object = GetThis(context);
    GetCurrentProperty(context, object).set(context, object);
    return 0;
}

// Defines the accessors of a table on the prototype on top of the stack.
void DefineProperties(duk_context* context, u32 table) {
    for (u32 i = 0; i < cTables[table].properties.size(); ++i) {
        const Property& property = cTables[table].properties[i];
        duk_push_string(context, property.name);
        duk_push_c_function(context, GetProperty, 0);
        duk_set_magic(context, -1, duk_int_t(table << 8 | i));
        duk_uint_t flags = DUK_DEFPROP_HAVE_GETTER | DUK_DEFPROP_SET_CONFIGURABLE;
        if (property.set) {
            duk_push_c_function(context, SetProperty, 1);
            duk_set_magic(context, -1, duk_int_t(table << 8 | i));
            flags |= DUK_DEFPROP_HAVE_SETTER;
        }
        duk_def_prop(context, property.set ? -4 : -3, flags);
    }
}

// Figures

template <class Value>
void ReadOptional(duk_context* context, duk_idx_t index, const char* name, std::optional<Value>& value) {
    if (duk_get_prop_string(context, index, name))
        Read(context, -1, value.emplace());
    duk_pop(context);
}

f32 ReadMember(duk_context* context, duk_idx_t index, const char* name, f32 fallback) {
    std::optional<f32> value;
    ReadOptional(context, index, name, value);
    return value.value_or(fallback);
}

// The numbers of an array member; none when there is no such member.
std::vector<f32> ReadNumbers(duk_context* context, duk_idx_t index, const char* name) {
    std::vector<f32> numbers;
    if (duk_get_prop_string(context, index, name)) {
        numbers.resize(duk_get_length(context, -1));
        for (u32 i = 0; i < numbers.size(); ++i) {
            duk_get_prop_index(context, -1, i);
            Read(context, -1, numbers[i]);
            duk_pop(context);
        }
    }
    duk_pop(context);
    return numbers;
}

Figure ReadFigure(duk_context* context, duk_idx_t index) {
    Figure figure;
    index = duk_normalize_index(context, index);
    if (const std::vector<f32> box = ReadNumbers(context, index, "rect"); box.size() == 4) {
        figure.points = {{box[0], box[1]}, {box[0] + box[2], box[1] + box[3]}};
    } else if (const std::vector<f32> arc = ReadNumbers(context, index, "arc"); arc.size() == 5) {
        // Centre, radius, and the angles between which it runs, clockwise from the top.
        figure.kind = Figure::Kind::Line;
        const u32 steps = u32(std::clamp(std::abs(arc[4] - arc[3]) / 4.0f, 1.0f, 90.0f));
        for (u32 i = 0; i <= steps; ++i) {
            const f32 angle = (arc[3] + (arc[4] - arc[3]) * f32(i) / f32(steps) - 90.0f) * f32(M_PI) / 180.0f;
            figure.points.push_back({arc[0] + arc[2] * std::cos(angle), arc[1] + arc[2] * std::sin(angle)});
        }
    } else {
        std::vector<f32> numbers = ReadNumbers(context, index, "polygon");
        figure.kind = numbers.empty() ? Figure::Kind::Line : Figure::Kind::Polygon;
        if (numbers.empty())
            numbers = ReadNumbers(context, index, "line");
        if (numbers.empty())
            duk_type_error(context, "a figure needs rect, arc, polygon or line");
        for (size_t i = 1; i < numbers.size(); i += 2)
            figure.points.push_back({numbers[i - 1], numbers[i]});
    }
    figure.radius = ReadMember(context, index, "radius", 0.0f);
    figure.softness = ReadMember(context, index, "soft", 0.0f);
    figure.strokeWidth = ReadMember(context, index, "strokeWidth", 1.0f);
    ReadOptional(context, index, "fill", figure.fill);
    ReadOptional(context, index, "fillEnd", figure.fillEnd);
    ReadOptional(context, index, "stroke", figure.stroke);
    return figure;
}

duk_ret_t Draw(duk_context* context) {
    DisplayObject& object = GetThis(context);
    if (object.type != Type::Shape)
        duk_type_error(context, "only shapes can be drawn on");
    std::vector<Figure> figures;
    for (u32 i = 0; i < duk_get_length(context, 0); ++i) {
        duk_get_prop_index(context, 0, i);
        figures.push_back(ReadFigure(context, -1));
        duk_pop(context);
    }
    static_cast<ShapeObject&>(object).figures = std::move(figures);
    object.Reshape();
    return 0;
}

// The tree

u32 GetDepthBelow(const DisplayObject& object) {
    u32 depth = 0;
    for (const DisplayObject* child : object.children)
        depth = std::max(depth, GetDepthBelow(*child));
    return depth + 1;
}

void PushChildren(duk_context* context, const DisplayObject& parent) {
    PushObject(context, &parent);
    if (!duk_get_prop_literal(context, -1, HIDDEN_CHILDREN)) {
        duk_pop(context);
        duk_push_array(context);
        duk_dup_top(context);
        duk_put_prop_literal(context, -3, HIDDEN_CHILDREN);
    }
    duk_remove(context, -2);
}

// The caller keeps the object alive.
void Detach(duk_context* context, DisplayObject& object) {
    DisplayObject* parent = object.parent;
    if (!parent)
        return;
    if (object.onStage)
        object.stage.Leave(object);
    std::erase(parent->children, &object);
    object.parent = nullptr;

    // The last reference moves into the gap.
    PushChildren(context, *parent);
    const u32 last = u32(duk_get_length(context, -1)) - 1;
    duk_get_prop_index(context, -1, last);
    RequireObject(context, -1).slot = object.slot;
    duk_put_prop_index(context, -2, object.slot);
    duk_set_length(context, -1, last);
    duk_pop(context);

    if (!object.name.empty()) {
        PushObject(context, parent);
        duk_get_prop_string(context, -1, object.name.c_str());
        const bool isNamed = duk_get_heapptr(context, -1) == object.scriptObject;
        duk_pop(context);
        if (isNamed)
            duk_del_prop_string(context, -1, object.name.c_str());
        duk_pop(context);
    }
}

void Attach(duk_context* context, DisplayObject& parent, DisplayObject& object) {
    u32 depth = GetDepthBelow(object);
    for (const DisplayObject* above = &parent; above; above = above->parent) {
        if (above == &object || ++depth > cMostDepth)
            duk_range_error(context, "display objects lie too deep in each other");
    }
    Detach(context, object);
    PushChildren(context, parent);
    object.slot = u32(duk_get_length(context, -1));
    PushObject(context, &object);
    duk_put_prop_index(context, -2, object.slot);
    duk_pop(context);
    parent.children.push_back(&object);
    object.parent = &parent;

    if (!object.name.empty()) {
        PushObject(context, &parent);
        duk_push_string(context, object.name.c_str());
        PushObject(context, &object);
        duk_def_prop(context, -3,
                     DUK_DEFPROP_HAVE_VALUE | DUK_DEFPROP_SET_WRITABLE | DUK_DEFPROP_SET_CONFIGURABLE);
        duk_pop(context);
    }
    if (parent.onStage)
        object.stage.Enter(object);
}

duk_ret_t Remove(duk_context* context) {
    Detach(context, GetThis(context)); // `this` keeps it
    return 0;
}

// clip.add(description or display object) gives the object.
duk_ret_t Add(duk_context* context) {
    DisplayObject& parent = GetThis(context);
    duk_push_this(context);
    if (DisplayObject* object = GetDisplayObject(context, 0)) {
        Attach(context, parent, *object);
        duk_dup(context, 0);
    } else {
        AddDescribed(context, -1, 0);
    }
    return 1;
}

duk_ret_t Clear(duk_context* context) {
    DisplayObject& parent = GetThis(context);
    while (!parent.children.empty()) {
        DisplayObject* child = parent.children.back();
        PushObject(context, child);
        Detach(context, *child);
        duk_pop(context);
    }
    return 0;
}

// clip.load(path, done)
duk_ret_t Load(duk_context* context) {
    DisplayObject& object = GetThis(context);
    Machine& machine = Machine::Of(context);
    duk_push_this(context);
    object.stage.RequestLoad(machine.Get(-1), duk_safe_to_string(context, 0), machine.Get(1));
    return 0;
}

// object.tween({x: 20, alpha: 0}, seconds, done)
duk_ret_t StartTween(duk_context* context) {
    DisplayObject& object = GetThis(context);
    Machine& machine = Machine::Of(context);
    std::vector<Stage::Change> changes;
    duk_push_this(context);
    duk_enum(context, 0, DUK_ENUM_OWN_PROPERTIES_ONLY);
    while (duk_next(context, -1, 1)) {
        duk_get_prop_string(context, -4, duk_get_string(context, -2));
        f32 from = 0.0f;
        f32 to = 0.0f;
        Read(context, -1, from);
        Read(context, -2, to);
        changes.push_back({duk_get_string(context, -3), from, to});
        duk_pop_3(context);
    }
    duk_pop(context);
    f32 seconds = 0.0f;
    Read(context, 1, seconds);
    object.stage.StartTween(machine.Get(-1), std::move(changes), seconds, machine.Get(2));
    return 0;
}

duk_ret_t StopTweens(duk_context* context) {
    DisplayObject& object = GetThis(context);
    duk_push_this(context);
    object.stage.StopTweens(Machine::Of(context).Get(-1));
    return 0;
}

// object.toStage(x, y) gives {x, y}.
duk_ret_t ToStage(duk_context* context) {
    Point point;
    Read(context, 0, point.x);
    Read(context, 1, point.y);
    point = GetThis(context).GetStageMatrix().Apply(point);
    duk_push_object(context);
    duk_push_number(context, point.x);
    duk_put_prop_literal(context, -2, "x");
    duk_push_number(context, point.y);
    duk_put_prop_literal(context, -2, "y");
    return 1;
}

duk_ret_t DeleteObject(duk_context* context) {
    // Objects that inherit from a display object are finalised too, but own none.
    DisplayObject* object = GetDisplayObject(context, 0);
    if (!object || object->scriptObject != duk_get_heapptr(context, 0))
        return 0;
    duk_del_prop_literal(context, 0, HIDDEN_OBJECT);
    delete object;
    return 0;
}

// Global functions

Stage& GetStage(duk_context* context) {
    return Machine::Of(context).GetStage();
}

// define("Button", {create: function (description) {...}, ...}): a type of clip with these members.
duk_ret_t Define(duk_context* context) {
    duk_require_object(context, 1);
    duk_push_heap_stash(context);
    duk_get_prop_literal(context, -1, HIDDEN_PROTOTYPES);
    duk_get_prop_string(context, -1, cTypeNames[0]);
    duk_set_prototype(context, 1);
    duk_dup(context, 1);
    duk_put_prop_string(context, -2, duk_require_string(context, 0));
    return 0;
}

// int(x), uint(x), num(x): numbers that reach the program as that kind.
duk_ret_t MakeNumber(duk_context* context) {
    duk_to_number(context, 0);
    duk_to_object(context, 0);
    duk_push_int(context, duk_get_current_magic(context));
    duk_put_prop_literal(context, 0, HIDDEN_KIND);
    return 1;
}

duk_ret_t WriteLog(duk_context* context) {
    Machine::Of(context).GetLog().LogMessage(LogScript | LogInfo, "%s", duk_safe_to_string(context, 0));
    return 0;
}

// Makes text that players wrote safe to join with markup.
duk_ret_t EscapeMarkup(duk_context* context) {
    std::string escaped;
    for (const char character : std::string_view(duk_safe_to_string(context, 0))) {
        if (character == '&')
            escaped += "&amp;";
        else if (character == '<')
            escaped += "&lt;";
        else if (character == '$')
            escaped += "&dollar;";
        else
            escaped += character;
    }
    Push(context, escaped);
    return 1;
}

duk_ret_t SetFocus(duk_context* context) {
    GetStage(context).SetFocus(duk_to_int(context, 0), GetDisplayObject(context, 1));
    return 0;
}

duk_ret_t GetFocus(duk_context* context) {
    PushObject(context, GetStage(context).GetFocus(duk_to_int(context, 0)));
    return 1;
}

// navigate(player, direction, isPressed, container) tells whether anything took it.
duk_ret_t Navigate(duk_context* context) {
    DisplayObject& container = RequireObject(context, 3);
    duk_push_boolean(context, container.stage.Navigate(duk_to_int(context, 0), duk_to_uint(context, 1),
                                                       duk_to_boolean(context, 2), container));
    return 1;
}

duk_ret_t IsTyping(duk_context* context) {
    duk_push_boolean(context, GetStage(context).GetTyping() != nullptr);
    return 1;
}

duk_ret_t StopTyping(duk_context* context) {
    GetStage(context).SetTyping(nullptr);
    return 0;
}

constexpr duk_function_list_entry cDisplayMethods[] = {
    {"remove", Remove, 0},   {"tween", StartTween, 3}, {"stopTweens", StopTweens, 0},
    {"toStage", ToStage, 2}, {nullptr, nullptr, 0},
};
constexpr duk_function_list_entry cClipMethods[] = {
    {"add", Add, 1}, {"clear", Clear, 0}, {"load", Load, 2}, {nullptr, nullptr, 0}};
constexpr duk_function_list_entry cShapeMethods[] = {{"draw", Draw, 1}, {nullptr, nullptr, 0}};
constexpr duk_function_list_entry cGlobalFunctions[] = {
    {"define", Define, 2},     {"log", WriteLog, 1},          {"escapeMarkup", EscapeMarkup, 1},
    {"setFocus", SetFocus, 2}, {"getFocus", GetFocus, 1},     {"navigate", Navigate, 4},
    {"isTyping", IsTyping, 0}, {"stopTyping", StopTyping, 0}, {nullptr, nullptr, 0}};

// What of it needs no C++. The removed functions could forge the interpreter's hidden names.
constexpr const char cPrelude[] = R"(
    var global = this;
    var flash = {utils: {getDefinitionByName: function (name) {
        return name.split('.').reduce(function (owner, part) { return owner && owner[part]; }, global);
    }}};
    delete String.fromBufferRaw;
    delete global.CBOR;
    delete global.Duktape;
)";

// Leaves a new prototype on the stack that inherits from the one on top.
void PushPrototype(duk_context* context, std::initializer_list<u32> tables,
                   const duk_function_list_entry* methods) {
    duk_push_object(context);
    duk_dup(context, -2);
    duk_set_prototype(context, -2);
    for (const u32 table : tables)
        DefineProperties(context, table);
    if (methods)
        duk_put_function_list(context, -1, methods);
}

} // namespace

DisplayObject* GetDisplayObject(duk_context* context, duk_idx_t index) {
    if (!duk_is_object(context, index))
        return nullptr;
    duk_get_prop_literal(context, index, HIDDEN_OBJECT);
    auto* object = static_cast<DisplayObject*>(duk_get_pointer(context, -1));
    duk_pop(context);
    return object;
}

DisplayObject& PushObject(Stage& stage, DisplayObject::Type type) {
    duk_context* context = stage.GetMachine().GetContext();
    duk_push_heap_stash(context);
    duk_get_prop_literal(context, -1, HIDDEN_PROTOTYPES);
    duk_push_object(context);
    duk_get_prop_string(context, -2, cTypeNames[u32(type)]);
    duk_set_prototype(context, -2);
    duk_replace(context, -3);
    duk_pop(context);

    std::unique_ptr<DisplayObject> object;
    switch (type) {
        case Type::Clip:
            object = std::make_unique<DisplayObject>(stage, type);
            break;
        case Type::Shape:
            object = std::make_unique<ShapeObject>(stage);
            break;
        case Type::Image:
            object = std::make_unique<ImageObject>(stage);
            break;
        case Type::Text:
            object = std::make_unique<TextObject>(stage);
            break;
        case Type::Input:
            object = std::make_unique<InputObject>(stage);
            break;
    }
    object->scriptObject = duk_get_heapptr(context, -1);
    duk_push_pointer(context, object.get());
    duk_put_prop_literal(context, -2, HIDDEN_OBJECT);
    return *object.release();
}

void AddDescribed(duk_context* context, duk_idx_t clip, duk_idx_t description) {
    DisplayObject& parent = RequireObject(context, clip);
    description = duk_normalize_index(context, description);
    duk_require_stack(context, 20);
    if (!duk_is_object(context, description))
        duk_type_error(context, "a display object is described by an object");

    const auto getText = [&](const char* name, const char* fallback) {
        const std::string text =
            duk_get_prop_string(context, description, name) ? duk_safe_to_string(context, -1) : fallback;
        duk_pop(context);
        return text;
    };
    const std::string typeName = getText("type", cTypeNames[0]);
    const auto builtIn = std::find(std::begin(cTypeNames), std::end(cTypeNames), typeName);
    const bool isComponent = builtIn == std::end(cTypeNames);
    DisplayObject& object = PushObject(parent.stage, isComponent ? Type::Clip : Type(builtIn - cTypeNames));
    const duk_idx_t index = duk_get_top_index(context);
    if (isComponent) {
        duk_push_heap_stash(context);
        duk_get_prop_literal(context, -1, HIDDEN_PROTOTYPES);
        if (!duk_get_prop_string(context, -1, typeName.c_str()))
            duk_type_error(context, "there is no type %s", typeName.c_str());
        duk_set_prototype(context, index);
        duk_pop_2(context);
    }
    object.name = getText("name", "");
    Attach(context, parent, object);

    // A component is created when its place and size are known; its own members follow, in case they have
    // setters.
    const auto setMembers = [&](bool isOwn) {
        duk_push_heap_stash(context);
        duk_get_prop_literal(context, -1, HIDDEN_PROTOTYPES);
        duk_get_prop_string(context, -1, cTypeNames[0]);
        duk_enum(context, description, DUK_ENUM_OWN_PROPERTIES_ONLY);
        while (duk_next(context, -1, 1)) {
            const std::string_view name = duk_get_string(context, -2);
            duk_dup(context, -2);
            const bool isCommon = duk_has_prop(context, -5);
            if (name == "type" || name == "name" || name == "children" || name == "draw" ||
                (isComponent && isCommon == isOwn))
                duk_pop_2(context);
            else
                duk_put_prop(context, index);
        }
        duk_pop_n(context, 4);
    };
    setMembers(false);
    if (isComponent) {
        if (duk_get_prop_literal(context, index, "create")) {
            duk_dup(context, index);
            duk_dup(context, description);
            duk_call_method(context, 1);
        }
        duk_pop(context);
        setMembers(true);
    }
    if (object.type == Type::Shape && duk_has_prop_literal(context, description, "draw")) {
        duk_push_literal(context, "draw");
        duk_get_prop_literal(context, description, "draw");
        duk_call_prop(context, index, 1);
        duk_pop(context);
    }

    if (duk_get_prop_literal(context, description, "children")) {
        for (u32 i = 0; i < duk_get_length(context, -1); ++i) {
            duk_get_prop_index(context, -1, i);
            AddDescribed(context, index, -1);
            duk_pop_2(context);
        }
    }
    duk_pop(context);
}

void DefineScriptFunctions(Stage& stage) {
    duk_context* context = stage.GetMachine().GetContext();
    stage.GetMachine().Run([&] {
        duk_push_global_object(context);
        duk_put_function_list(context, -1, cGlobalFunctions);
        constexpr std::pair<const char*, Value::Kind> cNumbers[] = {
            {"int", Value::Kind::Int}, {"uint", Value::Kind::UInt}, {"num", Value::Kind::Number}};
        for (const auto& [name, kind] : cNumbers) {
            duk_push_c_function(context, MakeNumber, 1);
            duk_set_magic(context, -1, duk_int_t(kind));
            duk_put_prop_string(context, -2, name);
        }
        duk_pop(context);

        duk_push_heap_stash(context);
        duk_push_object(context);
        const duk_idx_t prototypes = duk_get_top_index(context);
        duk_push_object(context);
        DefineProperties(context, 0);
        duk_put_function_list(context, -1, cDisplayMethods);
        duk_push_c_function(context, DeleteObject, 1);
        duk_set_finalizer(context, -2);
        const duk_idx_t common = duk_get_top_index(context);
        const auto define = [&](Type type, std::initializer_list<u32> tables,
                                const duk_function_list_entry* methods) {
            duk_dup(context, common);
            PushPrototype(context, tables, methods);
            duk_put_prop_string(context, prototypes, cTypeNames[u32(type)]);
            duk_pop(context);
        };
        define(Type::Clip, {1}, cClipMethods);
        define(Type::Shape, {}, cShapeMethods);
        define(Type::Image, {2}, nullptr);
        define(Type::Text, {3}, nullptr);
        define(Type::Input, {3, 4}, nullptr);
        duk_pop(context);
        duk_put_prop_literal(context, -2, HIDDEN_PROTOTYPES);
        duk_pop(context);

        duk_eval_string_noresult(context, cPrelude);
    });
}

} // namespace host::movies
