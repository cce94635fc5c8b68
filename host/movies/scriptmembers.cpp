/*
 * Gives movie scripts access to the fields of display objects through Duktape accessor properties.
 * Tables of names, getters and setters, one table per object type plus a shared one, drive
 * everything: DefineProperties installs the same two native functions for each row and stores the
 * table and row in the function's magic number. When a script touches a property, that number
 * leads back to the row, the object's type is checked, and the row's function runs. The Read and
 * Push overloads convert between script values and C++ types, chosen by the member's type. Read
 * throws a script error on bad input, so setters call it before they change the object.
 */
#include "host/movies/scriptmembers.h"

#include "host/movies/stage.h"
#include "host/movies/text.h"

#include <algorithm>
#include <cmath>

namespace host::movies {

namespace {

#define HIDDEN_FRAME_HANDLER DUK_HIDDEN_SYMBOL("onFrame")

using Type = DisplayObject::Type;

// Reading and writing members of C++ objects by their type

void Read(duk_context* context, duk_idx_t index, f32& value) {
    // Works on a copy because duk_to_number converts in place, and the error text needs the value
    // as the script passed it. The copy is popped before the check, so that a relative index such
    // as -1 means the original value again.
    duk_dup(context, index);
    const f64 number = duk_to_number(context, -1);
    duk_pop(context);
    // NaN fails here, so undefined and text like "abc" are refused, while null converts to 0 and
    // passes. duk_type_error does not return, so the target keeps its old value.
    if (!std::isfinite(number) || std::abs(number) > 1e9)
        duk_type_error(context, "%s is no number that can be used", duk_safe_to_string(context, index));
    value = f32(number);
}

void Read(duk_context* context, duk_idx_t index, bool& value) {
    // Accepts any value by script truthiness, so the non-empty string "false" counts as true.
    value = duk_to_boolean(context, index);
}
void Read(duk_context* context, duk_idx_t index, std::string& value) {
    value = ReadShortText(context, index);
}

// Colours are "#RRGGBB", "#RRGGBBAA" or the number 0xRRGGBB.
void Read(duk_context* context, duk_idx_t index, u32& color) {
    // The stored form has red in the lowest byte and alpha in the highest. The number 0x112233
    // becomes 0x112233FF after the shift and 0xFF332211 after the swap. Numbers are therefore
    // always opaque; only a string can carry an alpha.
    if (duk_is_number(context, index))
        color = __builtin_bswap32(duk_get_uint(context, index) << 8 | 0xFF);
    else if (!ReadColor(duk_safe_to_string(context, index), color))
        duk_type_error(context, "%s is no colour", duk_safe_to_string(context, index));
}

// The order must match the values of Alignment, because Read turns a position into the enum and
// Push uses the enum as a position.
constexpr const char* cAlignmentNames[] = {"start", "center", "end"};

// The match is exact, including case. The view points into the string that the conversion left at
// this index, so it holds only while that value stays on the stack.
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
// Reverses the byte order used by the colour Read and always writes eight digits: a colour set as
// "#112233" is read back as "#112233FF".
void Push(duk_context* context, u32 color) {
    duk_push_sprintf(context, "#%08X", __builtin_bswap32(color));
}
void Push(duk_context* context, Alignment value) {
    duk_push_string(context, cAlignmentNames[u32(value)]);
}

// Figures

template <class Value>
void ReadOptional(duk_context* context, duk_idx_t index, const char* name, std::optional<Value>& value) {
    // Duktape pushes a value even if the member is missing, hence the pop on both paths. A member
    // that exists but is undefined counts as present, and a number read from it throws.
    if (duk_get_prop_string(context, index, name))
        Read(context, -1, value.emplace());
    duk_pop(context);
}

// The fallback stands in for a missing member only; a member with an unusable value still throws.
f32 ReadMember(duk_context* context, duk_idx_t index, const char* name, f32 fallback) {
    std::optional<f32> value;
    ReadOptional(context, index, name, value);
    return value.value_or(fallback);
}

constexpr size_t cMostNumbers = 10000;

// Returns the numbers of an array member, or an empty list if there is no such member.
std::vector<f32> ReadNumbers(duk_context* context, duk_idx_t index, const char* name) {
    // The cap bounds the allocation by what the script claims as length; numbers beyond it are
    // ignored without an error. A gap in the array reads as undefined and throws.
    std::vector<f32> numbers;
    if (duk_get_prop_string(context, index, name)) {
        numbers.resize(std::min<size_t>(duk_get_length(context, -1), cMostNumbers));
        for (u32 i = 0; i < numbers.size(); ++i) {
            duk_get_prop_index(context, -1, i);
            Read(context, -1, numbers[i]);
            duk_pop(context);
        }
    }
    duk_pop(context);
    return numbers;
}

// Accessors

struct Property {
    // One row of a table. The functions are plain pointers, so the lambdas that fill them cannot
    // capture anything.
    const char* name;
    // Must leave its result on top of the stack, where GetProperty returns it from; values below
    // it are discarded.
    void (*get)(duk_context* context, DisplayObject& object);
    void (*set)(duk_context* context, DisplayObject& object); // the value is at index 0; null if read-only
};

// Builds a row for a plain field. The member and the callback are template arguments, which leaves
// the lambdas without captures. The member's type picks the Read and Push overloads, so a u32
// field is treated as a colour. The downcast is unchecked and relies on GetCurrentProperty having
// compared the types first.
template <class Object, auto Member, auto AfterChange>
constexpr Property Make(const char* name) {
    return {name,
            [](duk_context* context, DisplayObject& object) {
                Push(context, static_cast<Object&>(object).*Member);
            },
            [](duk_context* context, DisplayObject& object) {
                auto& target = static_cast<Object&>(object);
                // Reading into a copy means that a value that throws leaves the field as it was.
                auto value = target.*Member;
                Read(context, 0, value);
                // Setting an equal value skips the callback, which spares scripts that assign the
                // same value every frame a new layout or reshape.
                if (value == target.*Member)
                    return;
                target.*Member = value;
                (target.*AfterChange)();
            }};
}

// A row's position goes into the low eight bits of the magic number, so a table can hold at most
// 256 rows.
const Property cDisplayProperties[] = {
    Make<DisplayObject, &DisplayObject::x, &DisplayObject::Changed>("x"),
    Make<DisplayObject, &DisplayObject::y, &DisplayObject::Changed>("y"),
    Make<DisplayObject, &DisplayObject::scaleX, &DisplayObject::Changed>("scaleX"),
    Make<DisplayObject, &DisplayObject::scaleY, &DisplayObject::Changed>("scaleY"),
    Make<DisplayObject, &DisplayObject::rotation, &DisplayObject::Changed>("rotation"),
    Make<DisplayObject, &DisplayObject::alpha, &DisplayObject::Changed>("alpha"),
    Make<DisplayObject, &DisplayObject::visible, &DisplayObject::Changed>("visible"),
    Make<DisplayObject, &DisplayObject::interactive, &DisplayObject::ChangedForMouse>("interactive"),
    Make<DisplayObject, &DisplayObject::focusable, &DisplayObject::Changed>("focusable"),
    Make<DisplayObject, &DisplayObject::width, &DisplayObject::Resized>("width"),
    Make<DisplayObject, &DisplayObject::height, &DisplayObject::Resized>("height"),
    {"mask",
     [](duk_context* context, DisplayObject& object) { duk_push_boolean(context, object.mask != nullptr); },
     [](duk_context* context, DisplayObject& object) {
         // Anything but an object removes the mask. The figure is read completely before the
         // assignment, so an invalid one throws and the old mask stays.
         object.mask = duk_is_object(context, 0) ? std::make_unique<Figure>(ReadFigure(context, 0)) : nullptr;
         // Figures from "arc" and "line" are of this kind and GetOutline returns no points for
         // them. The script gets a warning rather than an error, and the mask stays set.
         if (object.mask && object.mask->kind == Figure::Kind::Line)
             Machine::Of(context).Warn("a mask needs rect or polygon");
         object.Changed();
     }},
    {"parent", [](duk_context* context, DisplayObject& object) { PushObject(context, object.parent); },
     nullptr},
    {"onStage",
     [](duk_context* context, DisplayObject& object) { duk_push_boolean(context, object.onStage); }, nullptr},
    {"mouseX",
     [](duk_context* context, DisplayObject& object) {
         // The inverse matrix takes the mouse from stage space into the object's own space. It is
         // worked out at each read, so the result changes when the object moves, even if the mouse
         // rests.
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
         // A value that is no function is stored too and can be read back, but the stage is told
         // that there is no handler.
         const bool hasOne = duk_is_function(context, 0);
         PushObject(context, &object);
         duk_dup(context, 0);
         // Keeping the function as a property of the script object keeps it reachable for the
         // garbage collector for as long as that object lives.
         duk_put_prop_literal(context, -2, HIDDEN_FRAME_HANDLER);
         object.stage.SetFrameHandler(object, hasOne);
     }},
};

const Property cClipProperties[] = {
    {"children",
     [](duk_context* context, DisplayObject& object) {
         // Each read builds a new array in child order, so a script that changes the array does
         // not change the clip.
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
         // Only a changed source leads to a new lookup. Null arrives here as the text "null", so
         // an empty string is what clears the image.
         if (source == image.source)
             return;
         // The lookup still needs the string, so it comes before the move in the next line.
         image.image = source.empty() ? nullptr : object.stage.GetImage(source);
         image.source = std::move(source);
         image.Reshape();
     }},
    Make<ImageObject, &ImageObject::color, &ImageObject::Reshape>("color"),
};

// Both text properties share a getter and differ in the flag given to SetText. "plainText" always
// passes true; "text" passes true only for input objects.
template <bool IsPlain>
constexpr Property MakeText(const char* name) {
    return {name,
            [](duk_context* context, DisplayObject& object) {
                Push(context, static_cast<TextObject&>(object).GetText());
            },
            [](duk_context* context, DisplayObject& object) {
                size_t size = 0;
                const char* text = duk_to_lstring(context, 0, &size);
                constexpr size_t cLetterBytes = 200; // with its place and its triangles
                // The cost is counted before the text is set and grows with UTF-8 bytes, not
                // letters: 1000 bytes count as 200000.
                object.CountMemory(size * cLetterBytes);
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
         // Negative numbers and NaN become 0. Only the limit is stored; text already in the field
         // is not shortened here.
         static_cast<InputObject&>(object).maxLength = duk_to_uint(context, 0);
     }},
    {"typing",
     [](duk_context* context, DisplayObject& object) {
         duk_push_boolean(context, object.stage.GetTyping() == &object);
     },
     [](duk_context* context, DisplayObject& object) {
         const bool isTyping = object.stage.GetTyping() == &object;
         // Acts only on a change, so setting false on an object that is not being typed into
         // cannot end the typing in another. Objects that are off the stage are ignored.
         if (duk_to_boolean(context, 0) != isTyping && object.onStage)
             object.stage.SetTyping(isTyping ? nullptr : static_cast<InputObject*>(&object));
     }},
};

// The tables are indexed by type. The last one holds the properties that all types share.
const std::span<const Property> cTables[] = {
    cClipProperties, {}, cImageProperties, cTextProperties, cInputProperties, cDisplayProperties};

// An input object also accepts the text table, whose functions cast it to TextObject. The last
// table fits every type.
bool HasProperties(const DisplayObject& object, u32 table) {
    const bool isText = table == u32(Type::Text) && object.type == Type::Input;
    return table == u32(object.type) || isText || table + 1 == std::size(cTables);
}

// The high bits of the magic number are the table and the low eight the row: 0x307 is table 3, row
// 7, which is "align". A script can call an accessor with a different `this`, so the type must be
// checked before the row's function casts the object.
const Property& GetCurrentProperty(duk_context* context, const DisplayObject& object) {
    const u32 magic = u32(duk_get_current_magic(context));
    const Property& property = cTables[magic >> 8][magic & 0xFF];
    if (!HasProperties(object, magic >> 8))
        duk_type_error(context, "%s objects have no %s", GetTypeName(object.type), property.name);
    return property;
}

duk_ret_t GetProperty(duk_context* context) {
    DisplayObject& object = GetThis(context);
    GetCurrentProperty(context, object).get(context, object);
    return 1;
}

// Registered with one argument, so index 0 exists even if a script calls the setter with none.
duk_ret_t SetProperty(duk_context* context) {
    DisplayObject& object = GetThis(context);
    GetCurrentProperty(context, object).set(context, object);
    return 0;
}

} // namespace

// The names follow the order of the enum's values and must be extended along with it.
const char* GetTypeName(Type type) {
    static constexpr const char* cNames[] = {"clip", "shape", "image", "text", "input"};
    return cNames[u32(type)];
}

// Never returns for anything else than a display object, because duk_type_error leaves the
// function.
DisplayObject& RequireObject(duk_context* context, duk_idx_t index) {
    DisplayObject* object = GetDisplayObject(context, index);
    if (!object)
        duk_type_error(context, "not a display object");
    return *object;
}

// The value can be popped because the reference is to the C++ object, not to the stack slot.
DisplayObject& GetThis(duk_context* context) {
    duk_push_this(context);
    DisplayObject& object = RequireObject(context, -1);
    duk_pop(context);
    return object;
}

// Pushes the object's one existing script object, so scripts that compare two reads find them
// equal. The raw pointer keeps nothing alive; the script object must still exist.
void PushObject(duk_context* context, const DisplayObject* object) {
    if (object)
        duk_push_heapptr(context, object->scriptObject);
    else
        duk_push_null(context);
}

f32 ReadNumber(duk_context* context, duk_idx_t index) {
    f32 value = 0.0f;
    Read(context, index, value);
    return value;
}

// Converts the value in place and copies the text, since the characters belong to Duktape. The
// limit is in bytes: 4096 pass, 4097 throw.
std::string ReadShortText(duk_context* context, duk_idx_t index) {
    constexpr size_t cMostBytes = 4096;
    size_t size = 0;
    const char* text = duk_safe_to_lstring(context, index, &size);
    if (size > cMostBytes)
        duk_range_error(context, "a name or a path cannot be so long");
    return {text, size};
}

// Takes the first form that fits, in the order rect, arc, polygon, line. A rect without exactly
// four numbers or an arc without exactly five is passed over, and the error comes only if no form
// is left.
Figure ReadFigure(duk_context* context, duk_idx_t index) {
    Figure figure;
    index = duk_normalize_index(context, index);
    if (const std::vector<f32> box = ReadNumbers(context, index, "rect"); box.size() == 4) {
        // Position and size become two opposite corners: 10, 20, 30, 40 gives (10, 20) and (40,
        // 60).
        figure.points = {{box[0], box[1]}, {box[0] + box[2], box[1] + box[3]}};
    } else if (const std::vector<f32> arc = ReadNumbers(context, index, "arc"); arc.size() == 5) {
        // The numbers are the centre, the radius, and the start and end angles, measured clockwise from the
        // top.
        figure.kind = Figure::Kind::Line;
        // The centre is what later lets BuildMesh fill the arc as a sector.
        figure.centre = Point{arc[0], arc[1]};
        // One step for every four degrees, between 1 and 90. The arc 50, 50, 40, 0, 90 gets 22
        // steps and thus 23 points, from (50, 10) at the top to (90, 50) at the right.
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
        // Numbers are taken in pairs, and an odd one at the end is dropped.
        for (size_t i = 1; i < numbers.size(); i += 2)
            figure.points.push_back({numbers[i - 1], numbers[i]});
    }
    figure.radius = ReadMember(context, index, "radius", 0.0f);
    figure.softness = ReadMember(context, index, "soft", 0.0f);
    figure.strokeWidth = ReadMember(context, index, "strokeWidth", 1.0f);
    // Colours stay unset if the script leaves them out, and BuildMesh then omits that part.
    ReadOptional(context, index, "fill", figure.fill);
    ReadOptional(context, index, "fillEnd", figure.fillEnd);
    ReadOptional(context, index, "stroke", figure.stroke);
    return figure;
}

// Expects the prototype on top of the stack and leaves it there, since duk_def_prop pops the name
// and the functions.
void DefineProperties(duk_context* context, std::optional<Type> type) {
    const u32 table = type ? u32(*type) : u32(std::size(cTables)) - 1;
    for (u32 i = 0; i < cTables[table].size(); ++i) {
        const Property& property = cTables[table][i];
        duk_push_string(context, property.name);
        duk_push_c_function(context, GetProperty, 0);
        // Packs the position the way GetCurrentProperty unpacks it. Getter and setter need the
        // same number.
        duk_set_magic(context, -1, duk_int_t(table << 8 | i));
        duk_uint_t flags = DUK_DEFPROP_HAVE_GETTER | DUK_DEFPROP_SET_CONFIGURABLE;
        if (property.set) {
            duk_push_c_function(context, SetProperty, 1);
            duk_set_magic(context, -1, duk_int_t(table << 8 | i));
            flags |= DUK_DEFPROP_HAVE_SETTER;
        }
        // The prototype lies below the name, the getter and, if there is one, the setter, hence -4
        // or -3.
        duk_def_prop(context, property.set ? -4 : -3, flags);
    }
}

} // namespace host::movies
