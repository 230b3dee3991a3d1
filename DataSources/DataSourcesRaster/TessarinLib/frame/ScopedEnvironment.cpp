/*
 * Keeps the state of a tool run and single raster settings as named values in a shared property
 * store. Functions create their own store object and rely on all of these objects reaching the
 * same values, so that a static reader sees what a constructor wrote. An empty Variant stands for
 * "not set" and is also what clears a value. Suspend and Resume move the run flag to a second name
 * and back.
 */
#include "frame/ScopedEnvironment.h"

inline namespace tessarin {

namespace {

constexpr BSTR toolRunsKey = L"GPT"_bstr, environmentKey = L"GPEnvMgr"_bstr, layerPropertiesKey = L"GPLyrProps"_bstr,
               suspendedKey = L"_gptbkup"_bstr;

ComPtr<ISharedPropertyStore> openStore() {
    ComPtr<ISharedPropertyStore> store;
    HxCreateInstance(CLSID_SharedPropertyStore, store);
    return store;
}

// Without a store the result is an empty Variant, which callers treat like a value that is not
// set.
Variant read(const ComPtr<ISharedPropertyStore>& store, BSTR name) {
    Variant value;
    if (store) store->GetValue(name, value.Out());
    return value;
}

void write(const ComPtr<ISharedPropertyStore>& store, BSTR name, const Variant& value) {
    if (store) store->SetValue(name, value);
}

}

ScopedEnableInGPTContext::ScopedEnableInGPTContext(bool enable, IUnknown* environment) : store(openStore()) {
    // A flag that is already set wins, even if it is false. The environment, in contrast, is
    // replaced whenever one is given.
    if (read(store, toolRunsKey).vt != VT_BOOL) write(store, toolRunsKey, Variant(enable));
    if (environment) write(store, environmentKey, Variant(environment));
}

ScopedEnableInGPTContext::~ScopedEnableInGPTContext() {
    write(store, toolRunsKey, Variant());
    write(store, environmentKey, Variant());
}

bool ScopedEnableInGPTContext::IsEnabled() {
    const Variant value = read(openStore(), toolRunsKey);
    return value.vt == VT_BOOL && value.boolVal;
}

ComPtr<IUnknown> ScopedEnableInGPTContext::GetEnvironment() { return read(openStore(), environmentKey).Object(); }
ComPtr<IUnknown> ScopedEnableInGPTContext::GetLyrAnalysisProps() { return read(openStore(), layerPropertiesKey).Object(); }
void ScopedEnableInGPTContext::PutLyrAnalysisProps(IUnknown* properties) {
    write(openStore(), layerPropertiesKey, properties ? Variant(properties) : Variant());
}

void ScopedEnableInGPTContext::Suspend() {
    // Without this check, a Suspend outside a tool run would make the next Resume switch the flag
    // on.
    if (!IsEnabled()) return;
    const auto store = openStore();
    write(store, toolRunsKey, Variant());
    write(store, suspendedKey, Variant(true));
}

void ScopedEnableInGPTContext::Resume() {
    const auto store = openStore();
    const Variant saved = read(store, suspendedKey);
    if (saved.vt == VT_BOOL) write(store, toolRunsKey, saved);
    // Cleared so that a further Resume finds nothing to restore.
    write(store, suspendedKey, Variant());
}

ScopedRasterEnvironmentSetting::ScopedRasterEnvironmentSetting(const wchar_t* name, VARIANT value) { PutProperty(name, value); }

ScopedRasterEnvironmentSetting::~ScopedRasterEnvironmentSetting() {
    if (store) store->SetValue(name, saved);
}

HRESULT ScopedRasterEnvironmentSetting::PutProperty(const wchar_t* newName, VARIANT value) {
    name = newName;
    store = openStore();
    if (!store) return E_FAIL;
    // Read before the new value is stored, as the destructor writes this one back. The object
    // remembers one setting, that of the latest call.
    saved = read(store, name);
    return store->SetValue(name, value);
}

}
