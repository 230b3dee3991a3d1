/*
 * Converts raster function templates to and from JSON, with the converter's template mode switched
 * on only around the conversion itself.
 */
#include "functions/templates/RasterValues.h"

inline namespace tessarin {

HRESULT SerializeRasterFunctionTemplate(IRasterFunctionTemplate* functionTemplate, IJSONObject** json) {
    if (!functionTemplate) return E_INVALIDARG;
    if (!json) return E_POINTER;
    const auto converter = createObject<IRasterJSONConverter>(CLSID_RasterJSONConverter);
    if (!converter) return E_OUTOFMEMORY;
    converter->put_TemplateMode(VARIANT_TRUE);
    // The result is kept, not returned at once, so that the mode is switched off after a failure
    // as well.
    const HRESULT result = functionTemplate->ToJSON(json);
    converter->put_TemplateMode(VARIANT_FALSE);
    return result;
}

HRESULT DeserializeRasterFunctionTemplate(IJSONObject* json, IRasterFunctionTemplate** functionTemplate) {
    if (!json) return E_INVALIDARG;
    if (!functionTemplate) return E_POINTER;
    const auto converter = createObject<IRasterJSONConverter>(CLSID_RasterJSONConverter);
    const auto newTemplate = createObject<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    if (!converter || !newTemplate) return E_OUTOFMEMORY;
    ComPtr<IUnknown> mapper;
    converter->put_TemplateMode(VARIANT_TRUE);
    // Fetched while template mode is on, and handed to FromJSON for reading the templates.
    converter->get_FunctionTemplateMapper(&mapper);
    const HRESULT result = newTemplate->FromJSON(json, query<IRasterFunctionTemplateMapper>(mapper).get());
    converter->put_TemplateMode(VARIANT_FALSE);
    // Only S_OK hands out the new template. Any other code, even a success code, is passed on and
    // the caller's pointer stays unwritten.
    return result == S_OK ? newTemplate.copyTo(functionTemplate) : result;
}

}
