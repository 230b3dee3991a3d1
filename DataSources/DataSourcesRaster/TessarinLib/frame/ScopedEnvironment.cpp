#include "frame/ScopedEnvironment.h"

inline namespace tessarin {

namespace {

constexpr BSTR ToolRuns = L"GPT"_bstr, Environment = L"GPEnvMgr"_bstr, LayerProperties = L"GPLyrProps"_bstr, Suspended = L"_gptbkup"_bstr;

ComPtr<ISharedPropertyStore> openStore() {
    ComPtr<ISharedPropertyStore> store;
    HxCreateInstance(CLSID_SharedPropertyStore, store);
    return store;
}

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
    if (read(store, ToolRuns).vt != VT_BOOL) write(store, ToolRuns, Variant(enable));
    if (environment) write(store, Environment, Variant(environment));
}

ScopedEnableInGPTContext::~ScopedEnableInGPTContext() {
    write(store, ToolRuns, Variant());
    write(store, Environment, Variant());
}

bool ScopedEnableInGPTContext::IsEnabled() {
    const Variant value = read(openStore(), ToolRuns);
    return value.vt == VT_BOOL && value.boolVal;
}

ComPtr<IUnknown> ScopedEnableInGPTContext::GetEnvironment() { return read(openStore(), Environment).Object(); }
ComPtr<IUnknown> ScopedEnableInGPTContext::GetLyrAnalysisProps() { return read(openStore(), LayerProperties).Object(); }
void ScopedEnableInGPTContext::PutLyrAnalysisProps(IUnknown* properties) {
    write(openStore(), LayerProperties, properties ? Variant(properties) : Variant());
}

void ScopedEnableInGPTContext::Suspend() {
    if (!IsEnabled()) return;
    const auto store = openStore();
    write(store, ToolRuns, Variant());
    write(store, Suspended, Variant(true));
}

void ScopedEnableInGPTContext::Resume() {
    const auto store = openStore();
    const Variant saved = read(store, Suspended);
    if (saved.vt == VT_BOOL) write(store, ToolRuns, saved);
    write(store, Suspended, Variant());
}

ScopedRasterEnvironmentSetting::ScopedRasterEnvironmentSetting(const wchar_t* name, VARIANT value) { PutProperty(name, value); }

ScopedRasterEnvironmentSetting::~ScopedRasterEnvironmentSetting() {
    if (store) store->SetValue(name, saved);
}

HRESULT ScopedRasterEnvironmentSetting::PutProperty(const wchar_t* newName, VARIANT value) {
    name = newName;
    store = openStore();
    if (!store) return E_FAIL;
    saved = read(store, name);
    return store->SetValue(name, value);
}

}
