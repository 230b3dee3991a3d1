#pragma once
#include <atomic>
#include <new>
#include <vector>
#include "com/unknown.h"
#include "halvex/String.h"

inline namespace tessarin {

// Creates an object; null on failure. CLASS_E_NOAGGREGATION unless outer is null; context is ignored. REGDB_E_CLASSNOTREG: unknown class.
HRESULT HxCreateInstance(const GUID& clsid, IUnknown* outer, int32_t context, const GUID& iid, void** object);
HRESULT HxCreateInstance(const GUID& clsid, const GUID& iid, void** object);
HRESULT HxCreateInstance(const wchar_t* name, const GUID& iid, void** object);  // any string that CLSIDFromString accepts
template <class T> HRESULT HxCreateInstance(const GUID& clsid, ComPtr<T>& object) {
    return HxCreateInstance(clsid, T::iid, reinterpret_cast<void**>(&object));
}
template <class T> ComPtr<T> createObject(const GUID& clsid) {  // empty if the factory fails
    ComPtr<T> object;
    HxCreateInstance(clsid, object);
    return object;
}

// A string that begins with "{" is an identifier, any other a class name, case-insensitive, with or without ".1" at its end.
// CO_E_CLASSSTRING for an unknown name or a malformed identifier.
HRESULT CLSIDFromString(const wchar_t* text, GUID* clsid);
HRESULT CLSIDFromProgID(const wchar_t* text, GUID* clsid);
const wchar_t* ClassName(const GUID& clsid);  // the name first registered for the class; null if there is none
std::vector<GUID> RegisteredClasses();  // including those of the modules
HRESULT CoCreateGuid(GUID* guid);  // random
String StringFromGUID(const GUID& guid);  // "{8-4-4-4-12}", 38 characters, upper case
String NORV_StringFromCLSID(const GUID& clsid);  // as StringFromGUID

// An entry of the class table, registered while it exists: while its library is loaded or, in tests, for a scope. Lookups take no lock.
struct ClassEntry {
    const GUID clsid;  const wchar_t* const name;  HRESULT (*const create)(const GUID& iid, void** object);
    std::atomic<const ClassEntry*> next = nullptr, nextByName = nullptr;  // in its two hash buckets, newest first
    ClassEntry(const GUID& clsid, const wchar_t* name, HRESULT (*create)(const GUID& iid, void** object));
    ~ClassEntry();
};

// Registers a class with one line next to it; folders with such lines are CMake object libraries, otherwise the linker drops them:
//     static const RegisterClass<Pnt> registration{CLSID_Pnt, L"Pnt"};
// name: as used in XML and JSON documents, which is the identifier without CLSID_ unless the class specifies another; for workspace
// factories the programmatic name. The latest registration of an identifier applies, so that tests can register their own classes.
template <class T> struct RegisterClass : ClassEntry {
    explicit RegisterClass(const GUID& clsid, const wchar_t* name = nullptr)
        : ClassEntry(clsid, name, [](const GUID& iid, void** object) -> HRESULT {
              try {
                  return makeObject<T>()->QueryInterface(iid, object);
              } catch (const std::bad_alloc&) { return E_OUTOFMEMORY; }
          }) {}
};

// Not needed: objects can be created on any thread.
HRESULT CoInitialize(void* reserved);  void CoUninitialize();  void CoFreeUnusedLibraries();

}
