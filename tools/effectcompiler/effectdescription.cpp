/*
 * Turns an effect's source into an EffectDescription with a Reader: it joins the source and its
 * includes into one HLSL text, parses the JSON in the description's comment, and expands that into
 * samplers, defaults and techniques. Tables translate the words of the JSON into one-byte codes.
 * Errors go into the caller's list and are not thrown, so one run can report several. The result
 * may then be incomplete and counts only if that list is empty.
 */
#include "tools/effectcompiler/effectdescription.h"

#include "engine/graphics/device/kzrenderstateset.h"
#include "engine/graphics/device/kzvertexdeclaration.h"
#include "tools/json/jsonsource.h"

#include <algorithm>
#include <fstream>
#include <optional>
#include <sstream>

namespace fs = std::filesystem;
using namespace host::graphics;

namespace {

struct Name {
    const char* name;
    u8 code;
};
using Names = std::vector<Name>;

// Narrows enumerators of different types to u8, so that one Find serves the tables; a code above
// 255 would be cut off silently.
template <class Code>
constexpr Name MakeName(const char* name, Code code) {
    return {name, static_cast<u8>(code)};
}

const Names cBlends = {
    MakeName("Zero", Blend::Zero),
    MakeName("One", Blend::One),
    MakeName("SourceAlpha", Blend::SourceAlpha),
    MakeName("InverseSourceAlpha", Blend::InverseSourceAlpha),
    MakeName("TargetAlpha", Blend::TargetAlpha),
    MakeName("InverseTargetAlpha", Blend::InverseTargetAlpha),
    MakeName("SourceColor", Blend::SourceColor),
    MakeName("InverseSourceColor", Blend::InverseSourceColor),
    MakeName("TargetColor", Blend::TargetColor),
    MakeName("InverseTargetColor", Blend::InverseTargetColor),
};
const Names cOperations = {
    MakeName("Add", BlendOperation::Add),
    MakeName("Subtract", BlendOperation::Subtract),
    MakeName("ReverseSubtract", BlendOperation::ReverseSubtract),
    MakeName("Min", BlendOperation::Min),
    MakeName("Max", BlendOperation::Max),
};
const Names cComparisons = {
    MakeName("Always", Comparison::Always),
    MakeName("Never", Comparison::Never),
    MakeName("Equal", Comparison::Equal),
    MakeName("Greater", Comparison::Greater),
    MakeName("GreaterEqual", Comparison::GreaterEqual),
    MakeName("Less", Comparison::Less),
    MakeName("LessEqual", Comparison::LessEqual),
};
const Names cCulls = {MakeName("None", Cull::None), MakeName("Front", Cull::Front),
                      MakeName("Back", Cull::Back)};
// The numbers are those that effect files store.
const Names cAddresses = {{"Wrap", 1}, {"Mirror", 2}, {"Clamp", 3}, {"Border", 4}, {"MirrorOnce", 6}};
// ReadSampler calculates with these two numbers to join the minification and mip filters into one
// byte, so they cannot be changed on their own.
const Names cFilters = {{"Point", 1}, {"Linear", 2}};

struct StateName {
    const char* name;
    u8 state;
    const Names* values; // null for switches
};
const StateName cStates[] = {
    {"IndependentBlend", static_cast<u8>(KZRenderState::IndependentBlend), nullptr},
    {"DepthTest", static_cast<u8>(KZRenderState::DepthTest), nullptr},
    {"DepthWrite", static_cast<u8>(KZRenderState::DepthWrite), nullptr},
    {"DepthComparison", static_cast<u8>(KZRenderState::DepthComparison), &cComparisons},
    {"SolidFill", static_cast<u8>(KZRenderState::SolidFill), nullptr},
    {"Cull", static_cast<u8>(KZRenderState::Cull), &cCulls},
    {"ClampDepth", static_cast<u8>(KZRenderState::ClampDepth), nullptr},
};
// The numbers are relative to the render target's first state.
const StateName cTargetStates[] = {
    {"Blend", static_cast<u8>(KZTargetState::BlendEnabled), nullptr},
    {"SourceFactor", static_cast<u8>(KZTargetState::SourceFactor), &cBlends},
    {"TargetFactor", static_cast<u8>(KZTargetState::TargetFactor), &cBlends},
    {"Operation", static_cast<u8>(KZTargetState::Operation), &cOperations},
    {"SourceAlphaFactor", static_cast<u8>(KZTargetState::SourceAlphaFactor), &cBlends},
    {"TargetAlphaFactor", static_cast<u8>(KZTargetState::TargetAlphaFactor), &cBlends},
    {"AlphaOperation", static_cast<u8>(KZTargetState::AlphaOperation), &cOperations},
};
constexpr const char* cWriteMask = "WriteMask"; // some of the letters "rgba"

// Serves for one run, since Run moves the result out. Both lists belong to the caller and must
// outlive the reader. Errors already in the list also keep the description from being read.
class Reader {
public:
    Reader(const fs::path& source, std::vector<fs::path>* dependencies, std::vector<std::string>* errors)
        : mSource(source), mDependencies(*dependencies), mErrors(*errors) {}

    // Expands the includes before looking at the description, so that a faulty description still
    // leaves the included files among the dependencies. ReadRoot relies on a root that is an
    // object and therefore runs only if nothing has failed.
    EffectDescription Run() {
        const std::optional<std::string> text = ReadFile(mSource);
        if (!text) {
            mErrors.push_back(mSource.string() + ": cannot be read");
            return {};
        }
        mEffect.text = "#line 1 \"" + GetLineName(mSource) + "\"\n";
        ExpandIncludes(mSource, *text);
        ParseDescription(*text);
        if (mErrors.empty())
            ReadRoot(mJson.GetRoot());
        return std::move(mEffect);
    }

private:
    // Records the path only if the file opens, and before the caller expands its includes. Thus a
    // file that includes itself, directly or through another, is found in the list and not entered
    // again. A byte order mark would end up in the middle of the joined text, so it is removed.
    std::optional<std::string> ReadFile(const fs::path& path) {
        std::ifstream file(path, std::ios::binary);
        if (!file)
            return {};
        mDependencies.push_back(path);
        std::ostringstream stream;
        stream << file.rdbuf();
        std::string text = stream.str();
        if (constexpr std::string_view cByteOrderMark = "\xEF\xBB\xBF"; text.starts_with(cByteOrderMark))
            text.erase(0, cByteOrderMark.size());
        return text;
    }

    // Compiled effects must not depend on where their source lay.
    std::string GetLineName(const fs::path& path) const {
        // With the source fx/glow.hlsl, fx/lib/light.hlsl becomes lib/light.hlsl, and the source
        // itself glow.hlsl.
        return path.lexically_relative(mSource.parent_path()).generic_string();
    }

    // Appends the file line by line and calls itself for an include, so that the included text
    // stands where its directive stood. The directive may follow blanks and needs a quoted name,
    // which is relative to the including file's directory; an include in angle brackets is copied
    // as it is. A file already read leaves an empty line, which keeps the line numbers right.
    void ExpandIncludes(const fs::path& path, const std::string& text) {
        std::istringstream lines(text);
        std::string line;
        for (u32 number = 1; std::getline(lines, line); ++number) {
            const std::size_t first = line.find_first_not_of(" \t");
            const std::size_t open = line.find('"');
            const std::size_t close = line.find('"', open + 1);
            if (first == std::string::npos || line.compare(first, 8, "#include") != 0 ||
                close == std::string::npos) {
                mEffect.text += line + "\n";
                continue;
            }
            // Normalizing makes different spellings of a path equal: from fx/glow.hlsl,
            // "common.hlsl" and "lib/../common.hlsl" both give fx/common.hlsl, which the search
            // below then recognizes.
            const fs::path included =
                (path.parent_path() / line.substr(open + 1, close - open - 1)).lexically_normal();
            if (std::ranges::find(mDependencies, included) != mDependencies.end()) {
                mEffect.text += "\n";
            } else if (const std::optional<std::string> content = ReadFile(included)) {
                mEffect.text += "#line 1 \"" + GetLineName(included) + "\"\n";
                ExpandIncludes(included, *content);
                mEffect.text += "#line " + std::to_string(number + 1) + " \"" + GetLineName(path) + "\"\n";
            } else {
                mErrors.push_back(path.string() + ":" + std::to_string(number) + ": cannot read " +
                                  included.string());
            }
        }
    }

    // Searches only the effect's own text, not its includes. The JSON ends at the first end of a
    // comment, so those two characters cannot occur in it, not even inside a string.
    void ParseDescription(const std::string& text) {
        static constexpr std::string_view cOpening = "/* effect";
        const std::size_t begin = text.find(cOpening);
        const std::size_t end = text.find("*/", begin);
        if (begin == std::string::npos || end == std::string::npos) {
            mErrors.push_back(mSource.string() + ":1: there is no comment that begins with \"/* effect\"");
            return;
        }
        // Blank lines in place of what comes before keep the line numbers right.
        const auto lines = std::count(text.begin(), text.begin() + static_cast<std::ptrdiff_t>(begin), '\n');
        const std::string json = std::string(static_cast<std::size_t>(lines), '\n') +
                                 text.substr(begin + cOpening.size(), end - begin - cOpening.size());
        if (mJson.Parse(mSource, json, &mErrors) && !mJson.GetRoot().isObject())
            Fail(mJson.GetRoot(), "the description is not an object");
    }

    void Fail(const Json::Value& place, const std::string& text) {
        mErrors.push_back(mJson.MakeError(place, text));
    }

    // Returns a member that is an array or an object. Reports an error and returns null if it has another type.
    const Json::Value& GetParts(const Json::Value& object, const char* key, Json::ValueType type) {
        // A missing key gives jsoncpp's shared null value. Looping over null or asking it for
        // member names yields nothing, so callers need no check for absent parts.
        const Json::Value& value = object[key];
        if (value.isNull() || value.type() == type)
            return value;
        Fail(value, std::string(key) + (type == Json::arrayValue ? " must be a list" : " must be an object"));
        return Json::Value::nullSingleton();
    }

    std::string GetText(const Json::Value& object, const char* key) {
        const Json::Value& value = object[key];
        if (!value.isNull() && !value.isString())
            Fail(value, std::string(key) + " is not a text");
        return value.isString() ? value.asString() : "";
    }

    // Reports an error and returns false if the value is none of the names.
    bool Find(const Names& names, const Json::Value& value, u8* code) {
        // Collects the names for the message in case none matches. The code is left untouched
        // then, so the caller's default stays.
        std::string known;
        for (const Name& name : names) {
            if (value.isString() && value.asString() == name.name) {
                *code = name.code;
                return true;
            }
            known += known.empty() ? name.name : std::string(", ") + name.name;
        }
        Fail(value, "this must be one of " + known);
        return false;
    }

    // Reports unknown keys, so that a misspelled one does not pass unnoticed. It returns nothing,
    // so callers whose value may not be an object test that again before they use its members.
    void CheckKeys(const Json::Value& object, std::initializer_list<const char*> known) {
        if (!object.isObject()) {
            Fail(object, "this must be an object");
            return;
        }
        for (const std::string& key : object.getMemberNames())
            if (std::ranges::none_of(known, [&](const char* name) { return key == name; }))
                Fail(object[key], "\"" + key + "\" is not known here");
    }

    void ReadRoot(const Json::Value& root) {
        CheckKeys(root, {"samplers", "defaults", "states", "techniques"});
        const Json::Value& samplers = GetParts(root, "samplers", Json::objectValue);
        for (const std::string& texture : samplers.getMemberNames())
            mEffect.samplers[texture] = ReadSampler(samplers[texture]);
        const Json::Value& defaults = GetParts(root, "defaults", Json::objectValue);
        for (const std::string& constant : defaults.getMemberNames()) {
            mEffect.defaults[constant].line = mJson.GetLine(defaults[constant]);
            ReadDefault(defaults[constant], &mEffect.defaults[constant].values);
        }
        // Must be set before the techniques are read, because ReadStates looks names up here. It
        // is a copy: the non-const operator[] adds a null member for an unknown name, which must
        // not change the parsed description.
        mStates = GetParts(root, "states", Json::objectValue);
        if (!root["techniques"].isArray() || root["techniques"].empty())
            Fail(root, "an effect needs a list of techniques");
        else
            for (const Json::Value& technique : root["techniques"])
                ReadTechnique(technique);
    }

    EffectSampler ReadSampler(const Json::Value& json) {
        CheckKeys(json, {"filter", "min", "mag", "mip", "address", "u", "v", "w", "mipBias"});
        EffectSampler sampler;
        sampler.line = mJson.GetLine(json);
        if (!json.isObject())
            return sampler;
        // The special key goes before the general one: with "address": "Wrap" and "u": "Clamp", u
        // becomes Clamp while v and w become Wrap. If neither is given, the code keeps its
        // default.
        const auto find = [&](const Names& names, const char* general, const char* special, u8* code) {
            if (const Json::Value& value = json.isMember(special) ? json[special] : json[general];
                !value.isNull())
                Find(names, value, code);
        };
        u8 min = 2;
        u8 mip = 2;
        find(cFilters, "filter", "min", &min);
        find(cFilters, "filter", "mip", &mip);
        find(cFilters, "filter", "mag", &sampler.bytes[1]);
        // Point mips give 3 or 4 and linear mips 5 or 6, the higher number for linear
        // minification. "filter": "Linear" with "mip": "Point" gives 2 + 2 = 4; without filters
        // the result is 4 + 2 = 6, the default of EffectSampler.
        sampler.bytes[0] = static_cast<u8>(mip == 1 ? 2 + min : 4 + min);
        find(cAddresses, "address", "u", &sampler.bytes[2]);
        find(cAddresses, "address", "v", &sampler.bytes[3]);
        find(cAddresses, "address", "w", &sampler.bytes[4]);
        if (const Json::Value& bias = json["mipBias"]; bias.isNumeric())
            sampler.mipBias = bias.asFloat();
        else if (!bias.isNull())
            Fail(bias, "mipBias is not a number");
        return sampler;
    }

    // Flattens nested lists in reading order: [[1, 0], [0, 1]] gives 1, 0, 0, 1. True and false
    // become 1 and 0. The number of values is not limited here.
    void ReadDefault(const Json::Value& json, std::vector<f64>* values) {
        if (json.isArray())
            for (const Json::Value& element : json)
                ReadDefault(element, values);
        else if (json.isBool() || json.isNumeric())
            values->push_back(json.asDouble());
        else
            Fail(json, "a default is a number, true, false, or a list of these");
    }

    // A technique without "passes" is its own single pass: ReadPass gets the technique's object,
    // so the pass also takes its name. Beside "passes", the keys of a pass are reported as
    // unknown.
    void ReadTechnique(const Json::Value& json) {
        const bool hasPasses = json.isObject() && json.isMember("passes");
        if (hasPasses)
            CheckKeys(json, {"name", "variants", "passes"});
        else
            CheckKeys(json, {"name", "variants", "vertex", "pixel", "geometry", "layout", "states"});
        if (!json.isObject())
            return;
        TechniqueDescription technique;
        technique.name = GetText(json, "name");
        if (technique.name.empty())
            Fail(json, "a technique needs a name");
        if (!hasPasses)
            technique.passes.push_back(ReadPass(json));
        for (const Json::Value& pass : GetParts(json, "passes", Json::arrayValue)) {
            CheckKeys(pass, {"name", "vertex", "pixel", "geometry", "layout", "states"});
            if (pass.isObject())
                technique.passes.push_back(ReadPass(pass));
        }
        // AddVariants takes the line for its error message from the first pass, so it needs at
        // least one.
        if (technique.passes.empty())
            Fail(json, "a technique needs a pass");
        else
            AddVariants(GetParts(json, "variants", Json::arrayValue), 0, technique);
    }

    // Adds the technique once for each combination of the values of the switches from this index on.
    void AddVariants(const Json::Value& variants, Json::ArrayIndex index,
                     const TechniqueDescription& technique) {
        // Each level of the recursion handles one variant; past the last, the technique is
        // complete. Glow with FOG and LIGHTS [0, 1, 4] gets here 2 * 3 = 6 times, the last time as
        // Glow_true_4 with the format "bi" and the macros FOG 1 and LIGHTS 4. Without variants the
        // technique is added at once, unchanged.
        if (index == variants.size()) {
            // Names are compared after the expansion, so a technique that is called Glow_true
            // collides with a variant Glow_true of Glow.
            if (std::ranges::find(mEffect.techniques, technique.name, &TechniqueDescription::name) !=
                mEffect.techniques.end())
                mErrors.push_back(mSource.string() + ":" + std::to_string(technique.passes[0].line) +
                                  ": there are two techniques " + technique.name);
            mEffect.techniques.push_back(technique);
            return;
        }
        const Json::Value& json = variants[index];
        if (json.isString()) {
            // The name gets "false" or "true", but the macro 0 or 1, which #if can test.
            for (const bool value : {false, true})
                AddVariant(variants, index, technique, 'b', json.asString(), value ? "true" : "false",
                           value ? "1" : "0");
            return;
        }
        // The single member's key is the macro. Its list must not be empty, because then the
        // technique would vanish without a message.
        if (!json.isObject() || json.size() != 1 || !json.begin()->isArray() || json.begin()->empty()) {
            Fail(json, "a variant is the name of a switch, or an object with a name and its list of values");
            return;
        }
        for (const Json::Value& value : *json.begin()) {
            if (!value.isString() && !value.isInt())
                Fail(value, "a variant's values are whole numbers or texts");
            else
                AddVariant(variants, index, technique, value.isInt() ? 'i' : 's', json.begin().name(),
                           value.asString(), value.asString());
        }
    }

    // Takes the technique by value, so that name, format and macros grow along one branch of the
    // recursion while the next value starts from the unchanged technique.
    void AddVariant(const Json::Value& variants, Json::ArrayIndex index, TechniqueDescription technique,
                    char letter, const std::string& macro, const std::string& suffix,
                    const std::string& value) {
        technique.name += "_" + suffix;
        technique.variantFormat += letter;
        technique.macros += "#define " + macro + " " + value + "\n";
        AddVariants(variants, index + 1, technique);
    }

    PassDescription ReadPass(const Json::Value& json) {
        PassDescription pass;
        pass.line = mJson.GetLine(json);
        pass.name = GetText(json, "name");
        static constexpr const char* cStages[] = {"vertex", "pixel", "geometry"};
        for (u32 stage = 0; stage < 3; ++stage)
            pass.entryPoints[stage] = GetText(json, cStages[stage]);
        if (pass.entryPoints[0].empty())
            Fail(json, "a pass needs a vertex shader");
        pass.layout = GetText(json, "layout");
        // A missing layout gives an empty name, which is looked up like the others. The error then
        // refers to the pass, since the absent member has no place in the file.
        if (std::ranges::none_of(cStandardVertexDeclarations,
                                 [&](const auto& declaration) { return pass.layout == declaration.mName; }))
            Fail(json["layout"].isNull() ? json : json["layout"],
                 "there is no vertex layout \"" + pass.layout + "\"");
        ReadStates(json["states"], &pass.states);
        return pass;
    }

    // The value is an object, the name of an object under "states", or a list of these. Later states override earlier
    // ones.
    void ReadStates(const Json::Value& json, std::vector<std::pair<u8, u8>>* states) {
        // Pairs are appended in reading order and none is removed, so a state that is set twice
        // appears twice, the overriding value later.
        if (json.isArray()) {
            for (const Json::Value& element : json)
                ReadStates(element, states);
        } else if (json.isString()) {
            // A name leads only to an object, not to a list or another name, so names cannot refer
            // to each other in a circle.
            if (const Json::Value& named = mStates[json.asString()]; named.isObject())
                ReadStates(named, states);
            else
                Fail(json, "there are no states of this name");
        } else if (json.isObject()) {
            // jsoncpp returns the keys sorted, not in the file's order. If one object has both
            // "Blend" and "Target0.Blend", which are the same state, "Target0.Blend" comes later.
            for (const std::string& key : json.getMemberNames())
                ReadState(key, json[key], states);
        } else if (!json.isNull()) {
            Fail(json, "states are an object, a name, or a list of these");
        }
    }

    void ReadState(const std::string& key, const Json::Value& json, std::vector<std::pair<u8, u8>>* states) {
        for (const StateName& state : cStates)
            if (key == state.name)
                return SetState(state.state, state.values, json, states);
        u32 target = 0;
        std::string name = key;
        // "Target1.WriteMask" gives target 1 and the name "WriteMask". Testing for the digit and
        // the dot keeps "TargetFactor" whole, and a size above 8 ensures that a name follows the
        // dot. Without a prefix the target is 0.
        if (key.size() > 8 && key.starts_with("Target") && key[6] >= '0' && key[6] <= '3' && key[7] == '.') {
            target = static_cast<u32>(key[6] - '0');
            name = key.substr(8);
        }
        // The states of a render target are consecutive, so those of target 2 begin 2 *
        // cTargetStateCount after Target0.
        const auto first =
            static_cast<u8>(static_cast<u32>(KZRenderState::Target0) + target * cTargetStateCount);
        for (const StateName& state : cTargetStates)
            if (name == state.name)
                return SetState(static_cast<u8>(first + state.state), state.values, json, states);
        if (name != cWriteMask || !json.isString())
            return Fail(json, "\"" + key + "\" is no render state");
        // Bit 0 is r and bit 3 is a: "rgb" gives 1 + 2 + 4 = 7, "a" gives 8 and an empty text 0.
        // Order and repetition of the letters make no difference.
        u8 mask = 0;
        for (const char letter : json.asString())
            if (const std::size_t bit = std::string_view("rgba").find(letter); bit != std::string_view::npos)
                mask = static_cast<u8>(mask | 1u << bit);
            else
                Fail(json, "a write mask is made of the letters r, g, b and a");
        states->push_back({static_cast<u8>(first + static_cast<u8>(KZTargetState::WriteMask)), mask});
    }

    // With a table the value must be one of its names, without one it must be true or false,
    // stored as 1 or 0. Find reports its own error, so one is added only for switches. A faulty
    // value adds no state.
    void SetState(u8 state, const Names* values, const Json::Value& json,
                  std::vector<std::pair<u8, u8>>* states) {
        u8 code = 0;
        if (values ? !Find(*values, json, &code) : !json.isBool()) {
            if (!values)
                Fail(json, "this must be true or false");
            return;
        }
        states->push_back({state, values ? code : static_cast<u8>(json.asBool())});
    }

    const fs::path mSource;
    std::vector<fs::path>& mDependencies;
    std::vector<std::string>& mErrors;
    JsonSource mJson;
    Json::Value mStates;
    EffectDescription mEffect;
};

} // namespace

EffectDescription ReadEffectDescription(const fs::path& source, std::vector<fs::path>* dependencies,
                                        std::vector<std::string>* errors) {
    // The source is normalized like the included paths, so that an include of the effect itself is
    // recognized as already read.
    return Reader(source.lexically_normal(), dependencies, errors).Run();
}
