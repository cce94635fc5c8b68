#pragma once

class KZStream;

// Writes a 149-byte description of the graphics adapter and the processor, with their names scrambled.
// Returns false if the stream is full.
bool KZWriteDeviceConfig(KZStream* stream);
