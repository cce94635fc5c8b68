#pragma once

// The members of display objects that scripts can read and set, and helpers with which script functions reach
// display objects. All of it runs inside Machine::Run. An invalid value throws an error in the script.

#include "host/movies/displayobject.h"

#include <duktape.h>

#include <optional>

namespace host::movies {

const char* GetTypeName(DisplayObject::Type type);

DisplayObject& RequireObject(duk_context* context, duk_idx_t index);
DisplayObject& GetThis(duk_context* context);
void PushObject(duk_context* context, const DisplayObject* object); // pushes null for a null object

f32 ReadNumber(duk_context* context, duk_idx_t index);
// Reads a name or a path. Thousands of objects could each have a copy, so a very long text is refused.
std::string ReadShortText(duk_context* context, duk_idx_t index);
Figure ReadFigure(duk_context* context, duk_idx_t index);

// Defines a type's members on the prototype at the top of the stack. Without a type, it defines the members
// that all types share.
void DefineProperties(duk_context* context, std::optional<DisplayObject::Type> type);

} // namespace host::movies
