#include "host/graphics/dds.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
    host::graphics::ReadDds({data, size});
    return 0;
}
