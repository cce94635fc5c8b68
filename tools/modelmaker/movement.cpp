/*
 * Reads an animation line by line into a Movement and works out a bone's pose at a given time.
 * ReadMovement hands the lines to a Reader, which remembers in mTrack where the next key goes, as
 * set by the latest bone line. Order therefore matters: the model comes before its bones, the
 * length before any time above 0, and a bone before its keys. Evaluate applies reversal, delay and
 * easing when it is asked for a pose, so the stored keys keep the timing of the file.
 */
#include "tools/modelmaker/movement.h"

#include "tools/modelmaker/shape.h"

#include <algorithm>

namespace modelmaker {
namespace {

class Reader {
public:
    Reader(const std::filesystem::path& path, std::vector<std::string>& errors,
           std::vector<std::filesystem::path>& inputs, Movement& movement)
        : mPath(path), mErrors(errors), mInputs(inputs), mMovement(movement) {}

    void Read(Line& line) {
        if (line.IsNextNumber()) {
            ReadKey(line);
            return;
        }
        const std::string kind = line.Word("");
        if (kind == "model") {
            mMovement.model = ReadDescription(ReadPath(line), mErrors, mInputs);
        } else if (kind == "length") {
            mMovement.length = line.Number("the length");
            if (mMovement.length <= 0 || mMovement.length > 60) {
                throw Mistake{"the length must be above 0 and at most 60 seconds"};
            }
        } else if (kind == "reverse") {
            const std::filesystem::path other = ReadPath(line);
            // ReadPath has just listed the file, so one entry is normal. A file that reverses
            // itself is listed again when it is read from within; the count reaches 2 and the
            // recursion ends.
            if (std::ranges::count(mInputs, other) > 1) {
                throw Mistake{"this file is the reverse of itself"};
            }
            const std::vector<std::pair<std::string, f32>> events = std::move(mMovement.events);
            mMovement = ReadMovement(other, mErrors, mInputs);
            mMovement.events = events; // The other file's events are timed for playing forwards.
            // The reverse of a reverse plays forwards again.
            mMovement.isReversed = !mMovement.isReversed;
            // The old tracks are gone with the assignment, and a pointer to one of them would
            // dangle.
            mTrack = nullptr;
        } else if (kind == "bone") {
            ReadBone(line);
        } else if (kind.starts_with("event_")) {
            do {
                mMovement.events.emplace_back(kind, ReadTime(line));
            } while (!line.IsAtEnd());
        } else {
            throw Mistake{"\"" + kind + "\" is no word for an animation"};
        }
    }

private:
    std::filesystem::path ReadPath(Line& line) {
        // Names are relative to the directory of the file that mentions them.
        mInputs.push_back((mPath.parent_path() / line.Word("the file's name")).lexically_normal());
        return mInputs.back();
    }

    f32 ReadTime(Line& line) {
        const f32 time = line.Number("the time");
        if (time < 0 || time > mMovement.length) {
            throw Mistake{"the time must lie within the length, which comes first"};
        }
        return time;
    }

    i32 FindBone(const std::string& name) const {
        const auto found = std::ranges::find(mMovement.model.bones, name, &Bone::name);
        if (found == mMovement.model.bones.end()) {
            throw Mistake{"the model has no bone \"" + name + "\""};
        }
        return static_cast<i32>(found - mMovement.model.bones.begin());
    }

    void ReadBone(Line& line) {
        // If FindBone throws, mTrack stays on mSkipped, so keys that follow do not end up in the
        // previous bone's track.
        mTrack = &mSkipped;
        Track& track = mMovement.tracks[FindBone(line.Word("the bone's name"))];
        mTrack = &track;
        while (!line.IsAtEnd()) {
            const std::string word = line.Word("");
            if (word == "like") {
                // This copies the keys and the delay as they are now, so a "later" before "like"
                // is overwritten. The reference stays valid when a new bone is added, because a
                // std::map does not move its elements.
                track = mMovement.tracks[FindBone(line.Word("the other bone"))];
            } else if (word == "later") {
                track.delay += ReadTime(line);
            } else if (word == "mirror") {
                const Matrix mirror = ReadMirror(line);
                // A turn takes the opposite signs of a move. With -1 for X and 1 for Y, move (2,
                // 0, 5) becomes (-2, 0, 5), and turn (10, 20, 30) becomes (10, -20, -30).
                const Float4 place = {mirror.rows[0][0], mirror.rows[1][1], 1, 0};
                for (Key& key : track.keys) {
                    key.move *= place;
                    key.turn *= -place;
                    key.heading *= -1;
                }
            } else if (word == "turn") {
                const f32 heading = line.Number("turn");
                for (Key& key : track.keys) {
                    key.heading += heading;
                }
            } else {
                throw Mistake{"\"" + word + "\" is no word for a bone that moves"};
            }
        }
    }

    void ReadKey(Line& line) {
        if (!mTrack) {
            throw Mistake{"a key belongs to a bone; name the bone first"};
        }
        Key key = {ReadTime(line)};
        while (!line.IsAtEnd()) {
            const std::string word = line.Word("");
            if (word == "move") {
                key.move = line.Point("move");
            } else if (word == "turn") {
                key.turn = line.Point("turn");
            } else if (word == "size") {
                key.size = line.Point("size");
            } else if (word == "evenly") {
                key.isEven = true;
            } else {
                throw Mistake{"\"" + word + "\" is no word for a key"};
            }
        }
        // Evaluate searches the keys by time and divides by the gap between two of them, so equal
        // or falling times are refused.
        if (!mTrack->keys.empty() && mTrack->keys.back().time >= key.time) {
            throw Mistake{"the keys of a bone must follow each other in time"};
        }
        mTrack->keys.push_back(key);
    }

    const std::filesystem::path& mPath;
    std::vector<std::string>& mErrors;
    std::vector<std::filesystem::path>& mInputs;
    Movement& mMovement;
    Track* mTrack = nullptr;
    Track mSkipped; // receives the keys of an unknown bone
};

} // namespace

Movement ReadMovement(const std::filesystem::path& path, std::vector<std::string>& errors,
                      std::vector<std::filesystem::path>& inputs) {
    Movement movement;
    Reader reader(path, errors, inputs, movement);
    ReadLines(path, errors, [&](Line& line) { reader.Read(line); });
    if (movement.length <= 0 && errors.empty()) {
        errors.push_back(path.string() + ": an animation needs a length");
    }
    return movement;
}

Key Evaluate(const Movement& movement, const Track& track, f32 time) {
    if (track.keys.empty()) {
        return {time};
    }
    time = movement.isReversed ? movement.length - time : time;
    time -= track.delay;
    // With a length of 0.5 and a delay of 0.25, time 0 becomes -0.25 and wraps to 0.25.
    time += time < 0 ? movement.length : 0;
    const auto after = std::ranges::upper_bound(track.keys, time, {}, &Key::time);
    // Before the first key and from the last one on, that key's pose holds.
    if (after == track.keys.begin() || after == track.keys.end()) {
        return after == track.keys.begin() ? track.keys.front() : track.keys.back();
    }
    const Key &from = after[-1], &to = *after;
    const f32 share = (time - from.time) / (to.time - from.time);
    // A share of 0.25 is eased to 0.0625 * 2.5 = 0.15625. The key being approached decides, so
    // "evenly" covers the stretch before it.
    const f32 eased = to.isEven ? share : share * share * (3 - 2 * share);
    return {time,
            from.move + eased * (to.move - from.move),
            from.turn + eased * (to.turn - from.turn),
            from.size + eased * (to.size - from.size),
            false,
            from.heading};
}

} // namespace modelmaker
