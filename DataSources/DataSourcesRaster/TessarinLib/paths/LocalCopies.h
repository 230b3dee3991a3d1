#pragma once
#include "platform.h"

// Where a store's object is kept on this machine: below the temporary folder, in a folder for each place that objects come from. Empty for
// a name that would lead out of it.
String localCopyOf(const wchar_t* origin, const wchar_t* object);
