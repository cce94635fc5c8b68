/*
 * Turns the JSON text of a plan into a Plan, and gathers mistakes in a list instead of stopping at
 * the first. ReadPlan loads the source, ReadRoot reads the members of the top object, and
 * ReadAction reads one entry of its list of actions, each through an ObjectReader of its own. The
 * readers share the list of errors, and add their last ones when they are destroyed. A plan is
 * handed out only if that list is empty in the end.
 */
#include "tests/play/plan.h"

#include "tools/json/jsonsource.h"

#include <algorithm>
#include <set>

namespace {

using Kind = PlanAction::Kind;

// Reads the members of one object, and reports those that are missing, of the wrong type or never asked for.
class ObjectReader {
public:
    // Anything but an object is replaced by null, in which lookups find nothing, so the required
    // members are then reported as missing too.
    ObjectReader(const JsonSource& source, const Json::Value& object, std::vector<std::string>* errors)
        : mSource(source),
          mObject(object.isObject() ? object : Json::Value::nullSingleton()),
          mErrors(errors) {
        if (!object.isObject())
            mErrors->push_back(source.MakeError(object, "must be an object"));
    }
    // Runs when the caller has asked for all that it knows, so a member must be read before the
    // reader dies, or it is reported. A copy of a reader would report the same names again.
    ~ObjectReader() {
        for (const std::string& name : mObject.getMemberNames()) {
            if (!mKnownNames.contains(name))
                Fail(name, "does not belong here");
        }
    }

    void Fail(const std::string& name, const std::string& text) const {
        mErrors->push_back(
            mSource.MakeError(mObject.isMember(name) ? mObject[name] : mObject, name + ": " + text));
    }

    // An explicit null counts as absent. A member that is absent or of the wrong type leaves the
    // value as it was, so the defaults in Plan and PlanAction hold.
    template <class T>
    void Read(const char* name, T* value, bool isRequired = true) {
        const Json::Value& member = Find(name, isRequired);
        if (member.is<T>())
            *value = member.as<T>();
        else if (!member.isNull())
            Fail(name, "has the wrong type");
    }

    // Unlike the template, this sets the value to 0 when nothing usable is found.
    void Read(const char* name, f32* value) {
        f64 number = 0.0;
        Read(name, &number);
        *value = static_cast<f32>(number);
    }

    void Read(const char* name, KZVector2* place) {
        const Json::Value& list = GetList(name, true);
        if (list.size() == 2 && list[0].isNumeric() && list[1].isNumeric())
            *place = {list[0].asFloat(), list[1].asFloat()};
        else
            Fail(name, "must be [x, y]");
    }

    const Json::Value& GetList(const char* name, bool isRequired) {
        const Json::Value& member = Find(name, isRequired);
        if (!member.isNull() && !member.isArray())
            Fail(name, "must be a list");
        // Callers can loop over the result without a check, as a null value has no elements.
        return member.isArray() ? member : Json::Value::nullSingleton();
    }

private:
    const Json::Value& Find(const char* name, bool isRequired) {
        // Noted even if the member is absent or wrong, so that the destructor does not report it a
        // second time.
        mKnownNames.insert(name);
        if (isRequired && mObject[name].isNull())
            Fail(name, "is missing");
        return mObject[name];
    }

    const JsonSource& mSource;
    const Json::Value& mObject;
    std::vector<std::string>* mErrors;
    std::set<std::string> mKnownNames;
};

PlanAction ReadAction(ObjectReader reader) {
    // In the order of the kinds.
    constexpr std::string_view cVerbs[] = {"build",         "upgrade",   "sell",           "boostAura",
                                           "specialWeapon", "masterKey", "checkpointBack", "leave"};
    PlanAction action;
    std::string verb;
    reader.Read("do", &verb);
    reader.Read("time", &action.mTime);
    reader.Read("player", &action.mPlayerId, false);
    if (action.mPlayerId != 1 && action.mPlayerId != 2)
        reader.Fail("player", "must be 1 or 2");
    const auto* known = std::ranges::find(cVerbs, verb);
    if (known == std::end(cVerbs)) {
        reader.Fail("do", "is no action");
        // Members that belong to certain actions have not been read yet, so the destructor reports
        // those too.
        return action;
    }

    // The position in cVerbs is the value of the kind: "sell" at index 2 becomes Kind::Sell. Both
    // lists must change together.
    action.mKind = static_cast<Kind>(known - cVerbs);
    if (action.mKind == Kind::SpecialWeapon)
        reader.Read("aim", &action.mName, false);
    // Only an aim can have filled the name so far, since towers and auras are read below. An aimed
    // shot thus takes a count in place of a point. The comparison needs the kinds with a place to
    // stand first in the enum, up to SpecialWeapon.
    if (!action.mName.empty())
        reader.Read("count", &action.mNumber, false);
    else if (action.mKind <= Kind::SpecialWeapon)
        reader.Read("at", &action.mPlace);
    if (action.mKind == Kind::Build)
        reader.Read("tower", &action.mName);
    if (action.mKind == Kind::Sell)
        reader.Read("all", &action.mSellAll, false);
    if (action.mKind == Kind::BoostAura)
        reader.Read("aura", &action.mName);
    if (action.mKind == Kind::MasterKey)
        reader.Read("event", &action.mNumber);
    if (action.mKind == Kind::CheckpointBack)
        reader.Read("count", &action.mNumber);
    return action;
}

Plan ReadRoot(const JsonSource& source, std::vector<std::string>* errors) {
    Plan plan;
    ObjectReader reader(source, source.GetRoot(), errors);
    reader.Read("mission", &plan.mMission.mAssetName);
    reader.Read("difficulty", &plan.mMission.mDifficulty, false);
    reader.Read("commander", &plan.mMission.mCommander, false);
    reader.Read("resume", &plan.mMission.mResume, false);
    reader.Read("downloaded", &plan.mMission.mIsDownloaded, false);
    for (const Json::Value& item : reader.GetList("items", false)) {
        if (item.isUInt())
            plan.mMission.mItems.push_back(item.asUInt());
        else
            reader.Fail("items", "must be a list of ids");
    }
    std::string network;
    reader.Read("network", &network, false);
    plan.mIsForTwoMachines = !network.empty();
    plan.mHasBadNetwork = network == "bad";
    if (plan.mIsForTwoMachines && !plan.mHasBadNetwork && network != "good")
        reader.Fail("network", "must be \"good\" or \"bad\"");
    reader.Read("expect", &plan.mExpectedResult);
    if (plan.mExpectedResult != "won" && plan.mExpectedResult != "lost" && plan.mExpectedResult != "left")
        reader.Fail("expect", "must be \"won\", \"lost\" or \"left\"");
    for (const Json::Value& medal : reader.GetList("medals", false)) {
        if (medal == "None" || medal == "Bronze" || medal == "Silver" || medal == "Gold")
            plan.mExpectedMedals.push_back(medal.asString());
        else
            reader.Fail("medals", "may hold only \"None\", \"Bronze\", \"Silver\" and \"Gold\"");
    }
    for (const Json::Value& seed : reader.GetList("seeds", false)) {
        if (seed.isUInt())
            plan.mSeeds.push_back(seed.asUInt());
        else
            reader.Fail("seeds", "must be a list of whole numbers");
    }
    for (const Json::Value& entry : reader.GetList("actions", false)) {
        PlanAction action = ReadAction({source, entry, errors});
        action.mLine = source.GetLine(entry);
        // Both lists keep the order of the file; nothing sorts them by time.
        const bool isAimed = action.mKind == Kind::SpecialWeapon && !action.mName.empty();
        (isAimed ? plan.mAimedShots : plan.mActions).push_back(action);
    }
    if (plan.mIsForTwoMachines && !plan.mAimedShots.empty())
        reader.Fail("network", "does not go with aimed shots");
    return plan;
}

} // namespace

std::optional<Plan> ReadPlan(const std::filesystem::path& path, std::vector<std::string>* errors) {
    JsonSource source;
    if (!source.Read(path, errors))
        return std::nullopt;
    Plan plan = ReadRoot(source, errors);
    // The reader in ReadRoot has been destroyed by now, so its errors about unknown members are
    // counted. The list must be empty when the caller passes it in, or even a good plan is
    // refused.
    return errors->empty() ? std::optional(std::move(plan)) : std::nullopt;
}
