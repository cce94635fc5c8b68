#pragma once

class KZStream;

// Writes a short description of the machine's graphics adapter and processor: 149 bytes, the names scrambled.
// False when the stream is full.
bool KZWriteDeviceConfig(KZStream* stream);
