#pragma once
#include <cstdarg>
#include <span>
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

HMODULE ModuleOf(const void* address);  // the module that holds a function or constant
String GetModuleFileNameW(HMODULE module);  // full path
// "X.dll" looks for libX.so, then X.so, where the system looks; null when missing, no error information
HMODULE LoadLibraryW(const wchar_t* name);
void* GetProcAddress(HMODULE module, const char* name);
BOOL FreeLibrary(HMODULE module);  BOOL DisableThreadLibraryCalls(HMODULE module);  // DisableThreadLibraryCalls does nothing

// Each module registers its table once.
struct StringResource { uint16_t id; const wchar_t* text; };
void RegisterStringResources(HMODULE module, std::span<const StringResource> table);
bool LoadStringW(HMODULE module, uint32_t id, String& text);  // false when absent
// Texts of the user's language ("id<TAB>text", UTF-8), or null. They lie beside the module: "libMine.de.txt" beside libMine.so,
// "libTessarin.so.de.txt" beside libTessarin.so.1.
struct NORVLocale { static HMODULE LoadLocalizedRes(HMODULE module); };

String SystemMessage(HRESULT code);  // one line; empty for codes that it doesn't know
// Fills the inserts %1, %2!s!, %3!d! of a message; texts are wide unless the insert says otherwise. Empty when malformed.
String FormatMessageV(const wchar_t* message, va_list arguments);

}
