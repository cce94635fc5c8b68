#include "host/sound/stream.h"

#include <AL/al.h>
#include <AL/alc.h>

namespace host::sound {
namespace {

constexpr ALsizei cRate = 44100;
constexpr ALint cMostBuffers = 512; // without a sound device, the buffers never drain

ALint Get(ALuint source, ALenum property) {
    ALint value = 0;
    alGetSourcei(source, property, &value);
    return value;
}

ALint GetLength(ALuint buffer) {
    ALint size = 0;
    alGetBufferi(buffer, AL_SIZE, &size);
    return size / static_cast<ALint>(2 * sizeof(i16));
}

} // namespace

Stream::Stream() {
    if (alcGetCurrentContext())
        alGenSources(1, &mSource);
}

Stream::~Stream() {
    if (!mSource)
        return;
    alSourceStop(mSource);
    DeletePlayedBuffers();
    alDeleteSources(1, &mSource);
}

void Stream::Queue(std::span<const i16> samples) {
    if (!mSource)
        return;
    DeletePlayedBuffers();
    if (Get(mSource, AL_BUFFERS_QUEUED) >= cMostBuffers)
        return;
    ALuint buffer = 0;
    alGenBuffers(1, &buffer);
    alBufferData(buffer, AL_FORMAT_STEREO16, samples.data(), static_cast<ALsizei>(samples.size_bytes()),
                 cRate);
    alSourceQueueBuffers(mSource, 1, &buffer);
    mNumQueued += GetLength(buffer);
    if (Get(mSource, AL_SOURCE_STATE) != AL_PLAYING)
        alSourcePlay(mSource);
}

f64 Stream::GetRemainingSeconds() {
    if (!mSource)
        return 0;
    DeletePlayedBuffers();
    return static_cast<f64>(mNumQueued - Get(mSource, AL_SAMPLE_OFFSET)) / cRate;
}

void Stream::DeletePlayedBuffers() {
    for (ALint count = Get(mSource, AL_BUFFERS_PROCESSED); count > 0; --count) {
        ALuint buffer = 0;
        alSourceUnqueueBuffers(mSource, 1, &buffer);
        mNumQueued -= GetLength(buffer);
        alDeleteBuffers(1, &buffer);
    }
}

} // namespace host::sound
