#pragma once

// Texts that the screens' native side puts together.

#include "engine/utilities/kzstring.h"

// Looks the key up, with or without its leading "$". An unknown key is returned without the "$".
KZString GetLocalizedName(const KZString& key);

// Puts the name in place of the first %s, and the number in place of the first %d, %f or %.2f. Every other
// conversion stays as it is written: string tables can be downloaded, so their texts never reach printf.
KZString SubstituteNameAndNumber(const KZString& format, const KZString& name, f32 number);

// The same with the string of the first key and the localized name. It is empty when that string is missing.
KZString MakePriceLabel(const char* formatKey, const KZString& nameKey, f32 price);

// Makes what a player wrote safe to stand in a text with markup.
KZString EscapeMarkup(KZString text);
