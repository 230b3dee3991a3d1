#pragma once
#include <cstdarg>
#include <span>
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

HMODULE ModuleOf(const void* address);  // the module that holds a function or constant
String GetModuleFileNameW(HMODULE module);  // full path; its folder holds "RasterFormats.dat"
// "X.dll" looks for libX.so, then X.so, where the system looks; null when missing, no error information
HMODULE LoadLibraryW(const wchar_t* name);
void* GetProcAddress(HMODULE module, const char* name);
BOOL FreeLibrary(HMODULE module);  BOOL DisableThreadLibraryCalls(HMODULE module);  // the latter: nothing to do
// The library calls its own entry (module, 1 attach or 0 detach, null) from a constructor and a destructor
// function.

// each module registers its table once; ids have 16 bits. The library's: its error texts (1 to 464) with 20, 21, 30,
// 37, 38, 40, 100, the unit names 320 to 342, 443, 444 and 453.
struct StringResource { uint16_t id; const wchar_t* text; };
void RegisterStringResources(HMODULE module, std::span<const StringResource> table);
bool LoadStringW(HMODULE module, uint32_t id, String& text);  // false when absent, so that callers can ask the next module
// texts of the user's language from "<module>.<language>.txt" beside it ("id<TAB>text", UTF-8), or null
struct NORVLocale { static HMODULE LoadLocalizedRes(HMODULE module); };

String SystemMessage(HRESULT code);  // one line for every code of com/types.h, empty for others; FormatMessageW with 0x11FF, LocalFree
// FormatMessageW from a string: inserts %1, %2!s!, %3!d!; wide texts unless it says otherwise; malformed: empty
String FormatMessageV(const wchar_t* message, va_list arguments);

}
