#pragma once

// Records as JSON, and as the files that the game reads.
//
//     { "class": "TowerDescription", "mCost": 150, "mFiringBeamType": "Tracers",
//       "mDefaultAuras": [ { "class": "KZAuraReference", "mAura": "slow", "mStacks": 2 } ] }
//
// Members have the names that they have in the game's code; one that is left out keeps its default. "class"
// may be left out where the member's own class is meant. Vectors and colours are lists of numbers; flags are
// joined by " | "; a curve is a list of [time, value], or a number. An object that the record holds twice is
// named by its number the second time: the record itself is 1, its objects follow in the order in which show
// prints them.

#include "engine/fileio/kzrecord.h"
#include "tools/json/jsonsource.h"
#include "tools/kzassets/compilers.h"

// Registers the game's classes. Call it once, before any other function here.
void StartRecords();

// A record, or one inside it, and where the source has it.
struct ParsedRecord {
    const KZSerializable* mRecord;
    const Json::Value* mText;
    std::string mPath; // "mScriptEvents[2]", or empty for the outermost one

    // A member that is missing counts as standing in the record's first line.
    const Json::Value& GetPlace(const std::string& member) const {
        return mText->isMember(member) ? (*mText)[member] : *mText;
    }
    std::string GetPath(const std::string& member) const {
        return mPath.empty() ? member : mPath + "." + member;
    }
};

// A source that is read again after the build, for checks that compare several records.
struct SourceRecord {
    explicit SourceRecord(const std::filesystem::path& path);
    SourceRecord(const SourceRecord&) = delete;
    ~SourceRecord() { DestroySerializableObject(mRecord); }

    // Returns "FILE:LINE: mControllerDescriptions[0].mWeaponDamage: text".
    std::string MakeWarning(const ParsedRecord& part, const std::string& member,
                            const std::string& text) const {
        return mSource.MakeError(part.GetPlace(member), part.GetPath(member) + ": " + text);
    }

    JsonSource mSource;
    KZSerializable* mRecord = nullptr; // null if the source has mistakes
    std::vector<ParsedRecord> mParts;  // the record itself, and those inside it
};

// Parses a source into a record, which the caller frees with DestroySerializableObject. After a mistake it returns
// null and adds an error for each. Every string in the record is added to the references, and each record in it to
// the list of records, if there is one.
KZSerializable* ParseRecord(const JsonSource& source, std::vector<std::string>* errors,
                            std::vector<AssetReference>* references,
                            std::vector<ParsedRecord>* records = nullptr);

// Returns the member by which the game and other records refer to this one, such as mMobName, if it is empty.
std::string FindMissingName(KZSerializable* record);

// Returns the record as JSON, with every member.
std::string PrintRecord(KZSerializable* record);

// These convert between a record and the bytes of its file. Reading returns null for a damaged file.
std::string WriteRecordFile(KZSerializable* record);
KZSerializable* ReadRecordFile(const std::string& name, const std::string& bytes);
