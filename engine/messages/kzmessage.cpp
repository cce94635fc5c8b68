#include "engine/messages/kzmessage.h"

KZMessage::~KZMessage() {
    if (mFlags & cMessageFlag_OwnsData)
        delete mData;
}
