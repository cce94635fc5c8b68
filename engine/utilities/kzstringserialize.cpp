#include "engine/fileio/kzstream.h"
#include "engine/utilities/kzstring.h"

bool KZString::Serialize(KZStream* stream, bool isWriting, bool swap) {
    u32 length = mLength;
    if (!stream->SerializeBytes(&length, sizeof length, isWriting, swap))
        return false;
    if (isWriting)
        return stream->Write(GetUtf8Ptr(), mLength);
    if (length > stream->GetBytesLeft())
        return false;
    KZString text;
    text.Reserve(length);
    if (!stream->Read(text.mpString, length))
        return false;
    text.mpString[length] = 0;
    text.mLength = length;
    *this = std::move(text);
    return true;
}
