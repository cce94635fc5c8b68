#pragma once

// The members of display objects that scripts read and set, and how to reach display objects from script
// functions. All of it runs within Machine::Run; what is wrong with a value is thrown at the script.

#include "host/movies/displayobject.h"

#include <duktape.h>

#include <optional>

namespace host::movies {

const char* GetTypeName(DisplayObject::Type type);

DisplayObject& RequireObject(duk_context* context, duk_idx_t index);
DisplayObject& GetThis(duk_context* context);
void PushObject(duk_context* context, const DisplayObject* object); // null without one

f32 ReadNumber(duk_context* context, duk_idx_t index);
Figure ReadFigure(duk_context* context, duk_idx_t index);

// Defines the members of a type on the prototype on top of the stack; without a type, those that all have.
void DefineProperties(duk_context* context, std::optional<DisplayObject::Type> type);

} // namespace host::movies
