#pragma once
#include <cstdarg>
#include <span>
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

HMODULE ModuleOf(const void* address);  // the module that contains a function or constant
String GetModuleFileNameW(HMODULE module);  // full path
// "X.dll": loads libX.so, otherwise X.so, from the system's search path; null if missing, without error information
HMODULE LoadLibraryW(const wchar_t* name);
void* GetProcAddress(HMODULE module, const char* name);
BOOL FreeLibrary(HMODULE module);  BOOL DisableThreadLibraryCalls(HMODULE module);  // DisableThreadLibraryCalls does nothing

// Each module registers its table once.
struct StringResource { uint16_t id; const wchar_t* text; };
void RegisterStringResources(HMODULE module, std::span<const StringResource> table);
bool LoadStringW(HMODULE module, uint32_t id, String& text);  // false if missing
// Loads the strings in the user's language; null if there are none. Their file ("id<TAB>text", UTF-8) is next to the module:
// "libMine.de.txt" for libMine.so, "libTessarin.so.de.txt" for libTessarin.so.1.
struct NORVLocale { static HMODULE LoadLocalizedRes(HMODULE module); };

String SystemMessage(HRESULT code);  // one line; empty for unknown codes
// Fills the inserts %1, %2!s!, %3!d! of a message; strings are wide unless the insert specifies otherwise. Empty if malformed.
String FormatMessageV(const wchar_t* message, va_list arguments);

}
