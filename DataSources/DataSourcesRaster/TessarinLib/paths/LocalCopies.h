#pragma once
#include "platform.h"

inline namespace tessarin {

// Where a store's object is kept on this machine: below the temporary folder, in a folder for each place that objects come from. Empty for
// a name that would lead out of it.
String localCopyOf(const wchar_t* origin, const wchar_t* object);

// Puts the object there in one step: who reads an earlier copy at the same time sees either of them whole.
HRESULT fetchCopy(IRasterCloudStorage* storage, const BString& object, const String& local);

}
