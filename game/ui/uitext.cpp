#include "game/ui/uitext.h"

#include "engine/core/kzgamemanager.h"

KZString GetLocalizedName(const KZString& key) {
    const KZString bareKey = key.StartsWith("$") ? key.Mid(1) : key;
    KZString text;
    return gpGameManager->GetString(bareKey, &text) ? text : bareKey;
}

KZString SubstituteNameAndNumber(const KZString& format, const KZString& name, f32 number) {
    KZString result = "";
    bool hasName = false;
    bool hasNumber = false;
    for (std::string_view rest = format; !rest.empty();) {
        const std::size_t end = rest[0] == '%' ? rest.find_first_not_of("0123456789.", 1) : rest.npos;
        const char conversion = end == rest.npos ? '\0' : rest[end];
        if (conversion == '%') {
            result += '%';
        } else if (conversion == 's' && !std::exchange(hasName, true)) {
            result += name;
        } else if ((conversion == 'f' || conversion == 'd') && !std::exchange(hasNumber, true)) {
            const bool hasPrecision = end >= 3 && rest[end - 2] == '.';
            const int decimals = hasPrecision ? rest[end - 1] - '0' : 0;
            result += KZFormat("%.*f", std::max(decimals, 0), static_cast<f64>(number));
        } else {
            result += rest[0];
            rest.remove_prefix(1);
            continue;
        }
        rest.remove_prefix(end + 1);
    }
    return result;
}

KZString MakePriceLabel(const char* formatKey, const KZString& nameKey, f32 price) {
    KZString format;
    return gpGameManager->GetString(formatKey, &format)
               ? SubstituteNameAndNumber(format, GetLocalizedName(nameKey), price)
               : KZString("");
}

KZString EscapeMarkup(KZString text) {
    text.Replace("&", "&amp;");
    text.Replace("<", "&lt;");
    text.Replace("$", "&dollar;");
    return text;
}
