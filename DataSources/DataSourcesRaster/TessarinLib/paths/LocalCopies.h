#pragma once
#include "platform.h"

inline namespace tessarin {

// The path of the local copy of an object in a cloud store: in the temporary folder, in a subfolder for each origin. Empty for a name that
// would lead outside that folder.
String localCopyOf(const wchar_t* origin, const wchar_t* object);

// Replaces the local copy atomically: concurrent readers see either the old or the new one, complete.
HRESULT fetchCopy(IRasterCloudStorage* storage, const BString& object, const String& local);

}
