/*
 * Cuts the suffix by its length without comparing it, so the class name of the record must end in
 * Description.
 */
#include "game/core/descriptions/describedclass.h"

#include "engine/fileio/kzserializable.h"
#include "engine/utilities/kzstring.h"

const KZClassType* FindDescribedClass(const KZSerializable& description) {
    std::string_view name = description.GetClassType()->mName;
    name.remove_suffix(std::string_view("Description").size());
    return KZClassTypes::FindByName(KZString(name));
}
