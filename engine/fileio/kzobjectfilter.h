#pragma once

// Lets the reader of an untrusted file limit the classes that its pointers may create. It takes effect when the
// object is the mpOwner of the KZSerializeContext.

#include "engine/utilities/kztypes.h"

class KZObjectFilter {
public:
    virtual ~KZObjectFilter() = default;
    virtual bool MayCreate(u32 typeHash) const = 0;
};
