#include "tools/kzassets/record.h"

#include "engine/core/app/kzengineclasses.h"
#include "engine/fileio/kzserialize.h"
#include "engine/math/kzparticlevalue.h"
#include "game/gameclasses.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

namespace {

// Calls the function with the number.
template <class Function>
void WithNumber(KZStoredForm form, void* member, Function&& function) {
    switch (form) {
        case KZStoredForm::U8:
            return function(*static_cast<u8*>(member));
        case KZStoredForm::U16:
            return function(*static_cast<u16*>(member));
        case KZStoredForm::U32:
            return function(*static_cast<u32*>(member));
        case KZStoredForm::U64:
            return function(*static_cast<u64*>(member));
        case KZStoredForm::I8:
            return function(*static_cast<i8*>(member));
        case KZStoredForm::I16:
            return function(*static_cast<i16*>(member));
        case KZStoredForm::I32:
            return function(*static_cast<i32*>(member));
        case KZStoredForm::F32:
            return function(*static_cast<f32*>(member));
        default:
            return function(*static_cast<f64*>(member));
    }
}

// The numbers that a vector, a colour or a rectangle is made of.
struct Parts {
    KZStoredForm mForm;
    u32 mCount;
};
Parts GetParts(KZStoredForm form) {
    switch (form) {
        case KZStoredForm::Vector2:
            return {KZStoredForm::F32, 2};
        case KZStoredForm::Vector3:
            return {KZStoredForm::F32, 3};
        case KZStoredForm::Vector3Int:
            return {KZStoredForm::I32, 3};
        case KZStoredForm::Color:
            return {KZStoredForm::F32, 4};
        default:
            return {KZStoredForm::I32, 4};
    }
}
constexpr u32 cPartSize = 4;

void* GetMember(KZTypedClass* record, const KZMember& member) {
    return reinterpret_cast<u8*>(record) + member.mOffset;
}

struct Enumerator {
    std::string mName;
    i64 mValue;
};

// Parses the text of an enumeration, such as "Red, Green = 4, Blue".
std::vector<Enumerator> GetEnumerators(std::string_view text) {
    std::vector<Enumerator> enumerators;
    i64 next = 0;
    while (!text.empty()) {
        const std::string_view entry = text.substr(0, text.find(','));
        text.remove_prefix(std::min(entry.size() + 1, text.size()));
        const size_t equals = entry.find('=');
        if (equals != std::string_view::npos)
            next = std::strtoll(std::string(entry.substr(equals + 1)).c_str(), nullptr, 0);
        const size_t begin = entry.find_first_not_of(' ');
        const size_t end = entry.find_first_of(" =", begin);
        enumerators.push_back({std::string(entry.substr(begin, end - begin)), next++});
    }
    return enumerators;
}

class Parser {
public:
    Parser(const JsonSource& source, std::vector<std::string>* errors,
           std::vector<AssetReference>* references, std::vector<ParsedRecord>* records)
        : mSource(source), mErrors(errors), mReferences(references), mRecords(records) {}

    // Creates the object for a pointer of the declared class. Returns null after a mistake.
    KZTypedClass* ParseObject(const Json::Value& value, u32 declaredClass, const std::string& path) {
        if (value.isNull())
            return nullptr;
        if (value.isUInt()) {
            const u32 number = value.asUInt();
            KZTypedClass* known = number > 0 && number <= mObjects.size() ? mObjects[number - 1] : nullptr;
            if (!known || !known->IsA(declaredClass))
                Fail(value, path, "there is no such object before this one");
            return known;
        }
        if (!value.isObject()) {
            Fail(value, path, "must be an object");
            return nullptr;
        }
        const KZClassType* declared = KZClassTypes::FindByTypeHash(declaredClass);
        const Json::Value& name = value["class"];
        const KZClassType* type = name.isString() ? KZClassTypes::FindByName(name.asCString()) : declared;
        if (!type) {
            Fail(name, path, "there is no class " + name.asString());
            return nullptr;
        }
        if (!type->mFactory || type == KZSerializable::ClassType() ||
            !KZClassTypes::IsDerivedFrom(type->mTypeHash, declaredClass)) {
            const bool isOutermost = declared == KZSerializable::ClassType();
            if (isOutermost && value.isMember("texts")) {
                Fail(value, path, "the name of a file of texts must end in .stringtable.json");
                return nullptr;
            }
            Fail(name.isNull() ? value : name, path,
                 std::string(name.isNull() ? "\"class\" is missing; it must name a "
                                           : "\"class\" must name a ") +
                     (isOutermost ? "kind of record, such as TowerDescription" : declared->mName));
            return nullptr;
        }
        KZTypedClass* object = CreateSerializableByTypeHash(type->mTypeHash);
        mObjects.push_back(object);
        if (object->IsA(KZStream::cTypeHash))
            ParseStream(value, static_cast<KZStream*>(object), path);
        else
            ParseRecord(value, static_cast<KZSerializable*>(object), path);
        return object;
    }

private:
    void Fail(const Json::Value& value, const std::string& path, const std::string& text) {
        mErrors->push_back(mSource.MakeError(value, (path.empty() ? "" : path + ": ") + text));
    }

    void ParseRecord(const Json::Value& value, KZSerializable* record, const std::string& path) {
        if (!value.isObject())
            return Fail(value, path, "must be an object");
        if (mRecords)
            mRecords->push_back({record, &value, path});
        const std::string prefix = path.empty() ? "" : path + ".";
        u32 numFound = value.isMember("class");
        for (const KZRecordType* type = record->GetRecordType(); type; type = type->mGetBase()) {
            for (const KZMember& member : *type) {
                if (!value.isMember(member.mName))
                    continue;
                ++numFound;
                ParseMember(value[member.mName], *member.mType, GetMember(record, member),
                            prefix + member.mName, GetNameRule(type->mName, member.mName));
            }
        }
        if (numFound < value.size())
            ReportUnknownMembers(value, *record, prefix);
        KZSerializeContext context;
        record->PostSerialize(&context, false);
    }

    void ReportUnknownMembers(const Json::Value& value, const KZSerializable& record,
                              const std::string& prefix) {
        for (const std::string& name : value.getMemberNames()) {
            bool isKnown = name == "class";
            for (const KZRecordType* type = record.GetRecordType(); type && !isKnown; type = type->mGetBase())
                isKnown = type->Find(name) != nullptr;
            if (!isKnown)
                Fail(value[name], prefix + name,
                     std::string(record.GetClassType()->mName) + " has no such member");
        }
    }

    // The rule says what the strings of the member are.
    void ParseMember(const Json::Value& value, const KZStoredType& type, void* member,
                     const std::string& path, const NameRule& rule) {
        switch (type.mForm) {
            case KZStoredForm::Bool:
                if (!value.isBool())
                    return Fail(value, path, "must be true or false");
                *static_cast<bool*>(member) = value.asBool();
                return;
            case KZStoredForm::String:
                if (!value.isString())
                    return Fail(value, path, "must be a text");
                *static_cast<KZString*>(member) = KZString(value.asString());
                AddReference(value, path, rule);
                return;
            case KZStoredForm::ParticleValue:
                return ParseCurve(value, static_cast<KZParticleValue*>(member), path);
            case KZStoredForm::Record:
                return ParseRecord(value, static_cast<KZSerializable*>(member), path);
            case KZStoredForm::Pointer:
            case KZStoredForm::SafePointer:
                return type.mSetObject(member, ParseObject(value, type.mClass, path));
            case KZStoredForm::Array:
                if (!value.isArray())
                    return Fail(value, path, "must be a list");
                type.mResize(member, value.size());
                return ParseElements(value, *type.mElement, type.mGetElements(member), path, rule);
            default:
                if (type.mForm <= KZStoredForm::F64)
                    return ParseNumber(value, type, member, path);
                const Parts parts = GetParts(type.mForm);
                if (!value.isArray() || value.size() != parts.mCount)
                    return Fail(value, path,
                                "must be a list of " + std::to_string(parts.mCount) + " numbers");
                return ParseElements(value, {.mForm = parts.mForm, .mSize = cPartSize}, member, path, rule);
        }
    }

    void AddReference(const Json::Value& value, const std::string& path, const NameRule& rule) {
        const std::string text = value.asString();
        const std::string place = std::to_string(mSource.GetLine(value)) + ": " + path;
        if (rule.mKind == NameKind::Asset && text.starts_with('$'))
            mReferences->push_back({text.substr(1), place, NameKind::Text});
        else
            mReferences->push_back({text, place, rule.mKind, rule.mRole});
    }

    void ParseElements(const Json::Value& value, const KZStoredType& type, void* elements,
                       const std::string& path, const NameRule& rule) {
        for (u32 i = 0; i < value.size(); ++i)
            ParseMember(value[i], type, static_cast<u8*>(elements) + i * type.mSize,
                        path + "[" + std::to_string(i) + "]", rule);
    }

    void ParseNumber(const Json::Value& value, const KZStoredType& type, void* member,
                     const std::string& path) {
        if (value.isString() && type.mEnumerators)
            return ParseEnumerators(value, type, member, path);
        WithNumber(type.mForm, member, [&](auto& number) {
            using Number = std::remove_reference_t<decltype(number)>;
            if constexpr (std::is_floating_point_v<Number>) {
                if (!value.isNumeric() || std::abs(value.asDouble()) > std::numeric_limits<Number>::max())
                    return Fail(value, path, "must be a number");
                number = static_cast<Number>(value.asDouble());
            } else {
                using Wide = std::conditional_t<std::is_signed_v<Number>, i64, u64>;
                constexpr Number min = std::numeric_limits<Number>::min();
                constexpr Number max = std::numeric_limits<Number>::max();
                if (!value.is<Wide>() || value.as<Wide>() < min || value.as<Wide>() > max)
                    return Fail(
                        value, path,
                        "must be a whole number from " + std::to_string(min) + " to " + std::to_string(max));
                number = static_cast<Number>(value.as<Wide>());
            }
        });
    }

    void ParseEnumerators(const Json::Value& value, const KZStoredType& type, void* member,
                          const std::string& path) {
        const std::vector<Enumerator> enumerators = GetEnumerators(type.mEnumerators);
        const std::string text = value.asString();
        i64 sum = 0;
        for (size_t begin = 0, end; begin <= text.size(); begin = end + 3) {
            end = std::min(text.find(" | ", begin), text.size());
            const std::string name = text.substr(begin, end - begin);
            const auto found = std::ranges::find(enumerators, name, &Enumerator::mName);
            if (found == enumerators.end())
                return Fail(value, path, "\"" + name + "\" is none of " + type.mEnumerators);
            sum |= found->mValue;
        }
        WithNumber(type.mForm, member, [&](auto& number) {
            number = static_cast<std::remove_reference_t<decltype(number)>>(sum);
        });
    }

    void ParseCurve(const Json::Value& value, KZParticleValue* curve, const std::string& path) {
        if (value.isObject()) {
            curve->mMode = 0;
            return ParseCurve(value["disabled"], curve, path);
        }
        f32 times[KZParticleValue::cMaxPoints] = {}, values[KZParticleValue::cMaxPoints];
        if (value.isNumeric()) {
            values[0] = value.asFloat();
            return curve->SetPoints(1, times, values);
        }
        bool ok = value.isArray() && value.size() <= KZParticleValue::cMaxPoints;
        for (u32 i = 0; ok && i < value.size(); ++i) {
            const Json::Value& point = value[i];
            ok = point.isArray() && point.size() == 2 && point[0].isNumeric() && point[1].isNumeric();
            if (ok) {
                times[i] = point[0].asFloat();
                values[i] = point[1].asFloat();
                ok = i == 0 || times[i] > times[i - 1];
            }
        }
        if (!ok)
            return Fail(value, path,
                        "must be a number, or a list of up to 7 points [time, value] with rising times");
        curve->SetPoints(value.size(), times, values);
    }

    void ParseStream(const Json::Value& value, KZStream* stream, const std::string& path) {
        const std::string digits = value["bytes"].isString() ? value["bytes"].asString() : "?";
        std::string bytes((digits.size() + 1) / 2, 0);
        for (size_t i = 0; i < bytes.size(); ++i) {
            const char* pair = digits.data() + i * 2;
            if (std::from_chars(pair, pair + 2, reinterpret_cast<u8&>(bytes[i]), 16).ptr != pair + 2)
                return Fail(value, path, "bytes: must be pairs of hexadecimal digits");
        }
        stream->AllocateBuffer(bytes.size());
        stream->Write(bytes.data(), bytes.size());
    }

    const JsonSource& mSource;
    std::vector<std::string>* mErrors;
    std::vector<AssetReference>* mReferences;
    std::vector<ParsedRecord>* mRecords;
    std::vector<KZTypedClass*> mObjects; // in the order in which they are stored
};

class Printer {
public:
    void PrintObject(KZTypedClass* object) {
        if (!object) {
            mText += "null";
            return;
        }
        bool isNew;
        const u32 number = mObjects.GetNumber(reinterpret_cast<u64>(object), &isNew) + 1;
        if (!isNew) {
            mText += std::to_string(number);
            return;
        }
        Open('{');
        StartEntry();
        mText += std::string("\"class\": \"") + object->GetClassType()->mName + "\"";
        if (object->IsA(KZStream::cTypeHash))
            PrintStream(static_cast<KZStream*>(object));
        else
            PrintMembers(static_cast<KZSerializable*>(object));
        Close('}');
    }

    std::string mText;

private:
    void Open(char bracket) {
        mText += bracket;
        ++mDepth;
        mIsFirst = true;
    }
    void StartEntry() {
        mText += mIsFirst ? "\n" : ",\n";
        mText.append(mDepth * 4, ' ');
        mIsFirst = false;
    }
    void Close(char bracket) {
        --mDepth;
        if (!mIsFirst) {
            mText += '\n';
            mText.append(mDepth * 4, ' ');
        }
        mText += bracket;
        mIsFirst = false;
    }

    void PrintMembers(KZSerializable* record) {
        for (const KZRecordType* type = record->GetRecordType(); type; type = type->mGetBase()) {
            for (const KZMember& member : *type) {
                StartEntry();
                mText += std::string("\"") + member.mName + "\": ";
                PrintMember(*member.mType, GetMember(record, member));
            }
        }
    }

    void PrintMember(const KZStoredType& type, void* member) {
        switch (type.mForm) {
            case KZStoredForm::Bool:
                mText += *static_cast<bool*>(member) ? "true" : "false";
                return;
            case KZStoredForm::String:
                mText += Json::valueToQuotedString(static_cast<KZString*>(member)->GetUtf8Ptr());
                return;
            case KZStoredForm::ParticleValue:
                return PrintCurve(*static_cast<KZParticleValue*>(member));
            case KZStoredForm::Record:
                Open('{');
                PrintMembers(static_cast<KZSerializable*>(member));
                return Close('}');
            case KZStoredForm::Pointer:
            case KZStoredForm::SafePointer:
                return PrintObject(type.mGetObject(member));
            case KZStoredForm::Array: {
                Open('[');
                u8* elements = static_cast<u8*>(type.mGetElements(member));
                for (u32 i = 0; i < type.mGetCount(member); ++i) {
                    StartEntry();
                    PrintMember(*type.mElement, elements + i * type.mElement->mSize);
                }
                return Close(']');
            }
            default:
                if (type.mForm <= KZStoredForm::F64)
                    return PrintNumber(type, member);
                const Parts parts = GetParts(type.mForm);
                for (u32 i = 0; i < parts.mCount; ++i) {
                    mText += i ? ", " : "[";
                    PrintNumber({.mForm = parts.mForm}, static_cast<u8*>(member) + i * cPartSize);
                }
                mText += "]";
        }
    }

    void PrintNumber(const KZStoredType& type, void* member) {
        WithNumber(type.mForm, member, [&](auto& number) {
            if constexpr (!std::is_floating_point_v<std::remove_reference_t<decltype(number)>>) {
                if (type.mEnumerators && PrintEnumerators(type.mEnumerators, static_cast<i64>(number)))
                    return;
            }
            char digits[32];
            mText.append(digits, std::to_chars(digits, digits + sizeof digits, number).ptr);
        });
    }

    // Prints the value's name, or else the names of its bits. Returns false if the names do not cover the value.
    bool PrintEnumerators(const char* text, i64 value) {
        std::string names;
        i64 rest = value;
        for (const Enumerator& enumerator : GetEnumerators(text)) {
            if (enumerator.mValue == value) {
                mText += "\"" + enumerator.mName + "\"";
                return true;
            }
            if (enumerator.mValue != 0 && (rest & enumerator.mValue) == enumerator.mValue) {
                names += (names.empty() ? "" : " | ") + enumerator.mName;
                rest &= ~enumerator.mValue;
            }
        }
        if (rest != 0 || names.empty())
            return false;
        mText += "\"" + names + "\"";
        return true;
    }

    void PrintCurve(const KZParticleValue& curve) {
        const auto print = [this](f32 number) { PrintNumber({.mForm = KZStoredForm::F32}, &number); };
        if (curve.mMode == 0)
            mText += "{\"disabled\": ";
        if (curve.GetNumPoints() == 1) {
            print(curve.GetValueAtPoint(0));
        } else {
            mText += '[';
            for (u32 i = 0; i < curve.GetNumPoints(); ++i) {
                mText += i ? ", [" : "[";
                print(curve.GetTimeAtPoint(i));
                mText += ", ";
                print(curve.GetValueAtPoint(i));
                mText += ']';
            }
            mText += ']';
        }
        if (curve.mMode == 0)
            mText += '}';
    }

    void PrintStream(KZStream* stream) {
        StartEntry();
        mText += "\"bytes\": \"";
        for (u64 i = 0; i < stream->GetSize(); ++i) {
            char digits[3];
            std::snprintf(digits, sizeof digits, "%02x", stream->GetBuffer()[i]);
            mText += digits;
        }
        mText += '"';
    }

    KZKeyNumbers mObjects;
    u32 mDepth = 0;
    bool mIsFirst = true;
};

} // namespace

void StartRecords() {
    InstallGameFactories();
    InstallEngineFactories();
    KZClassTypes::Create();
    SetPlainSerializableHooks();
}

KZSerializable* ParseRecord(const JsonSource& source, std::vector<std::string>* errors,
                            std::vector<AssetReference>* references, std::vector<ParsedRecord>* records) {
    const size_t numErrors = errors->size();
    Parser parser(source, errors, references, records);
    const Json::Value& root = source.GetRoot();
    if (!root.isObject()) {
        errors->push_back(source.MakeError(root, "must be an object"));
        return nullptr;
    }
    KZTypedClass* object = parser.ParseObject(root, KZSerializable::cTypeHash, "");
    if (errors->size() > numErrors) {
        DestroySerializableObject(object);
        return nullptr;
    }
    return static_cast<KZSerializable*>(object);
}

SourceRecord::SourceRecord(const std::filesystem::path& path) {
    std::vector<std::string> errors;
    std::vector<AssetReference> references;
    if (mSource.Read(path, &errors))
        mRecord = ParseRecord(mSource, &errors, &references, &mParts);
}

std::string FindMissingName(KZSerializable* record) {
    for (const KZRecordType* type = record->GetRecordType(); type; type = type->mGetBase()) {
        for (const KZMember& member : *type) {
            if (GetNameRule(type->mName, member.mName).mRole == NameRole::Defines &&
                static_cast<const KZString*>(GetMember(record, member))->IsEmpty())
                return member.mName;
        }
    }
    return {};
}

std::string PrintRecord(KZSerializable* record) {
    Printer printer;
    printer.PrintObject(record);
    return printer.mText + "\n";
}

std::string WriteRecordFile(KZSerializable* record) {
    KZStream stream;
    stream.OpenGrowingBuffer();
    KZSerializeContext context;
    if (!KZSerializeContext::SerializeVersion(&context, &stream, true) ||
        !KZSerialize(&context, &stream, true, &record))
        return {};
    return std::string(reinterpret_cast<const char*>(stream.GetBuffer()), stream.GetSize());
}

KZSerializable* ReadRecordFile(const std::string& name, const std::string& bytes) {
    KZStream stream;
    stream.AttachBuffer(bytes.data(), bytes.size());
    KZSerializeContext context{KZString(name)};
    KZSerializable* record = nullptr;
    if (KZSerializeContext::SerializeVersion(&context, &stream, false) &&
        KZSerialize(&context, &stream, false, &record))
        return record;
    DestroySerializableObject(record);
    return nullptr;
}
