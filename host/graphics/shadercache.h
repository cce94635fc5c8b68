#pragma once

namespace host::graphics {

// The driver keeps compiled shaders on the disk and maps their index into memory. If the disk filled up, using the index
// would end the program. This reserves the index's room, or switches the cache off if the disk is nearly full. Call it
// before there are other threads or windows.
void ReserveShaderCache();

} // namespace host::graphics
