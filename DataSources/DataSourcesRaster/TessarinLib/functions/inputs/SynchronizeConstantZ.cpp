/*
 * Brings the sensor models of a function tree to one constant height. With a height given, a
 * single pass sets it; with NaN, a first pass searches and a second pass with the same visitor
 * sets what was found. The height is read from sensor model arguments, or from the sensor
 * transform behind a leaf.
 */
#include "functions/inputs/SynchronizeConstantZ.h"
#include <cmath>
#include "functions/base/BasicFunction.h"

inline namespace tessarin {

namespace {

ComPtr<IUnknown> argumentsOf(IUnknown* node) {
    ComPtr<IUnknown> arguments;
    if (const auto dataset = query<IFunctionRasterDataset>(node)) dataset->get_Arguments(&arguments);
    else if (const auto name = query<IFunctionRasterDatasetName>(node)) name->get_Arguments(&arguments);
    return arguments;
}

}

SynchronizeConstantZOperator::SynchronizeConstantZOperator(BasicFunction* function, double z)
    : m_z(z), m_function(function), m_zKnown(!std::isnan(z)) {}

HRESULT SynchronizeConstantZOperator::Operate(IUnknown* node) {
    const auto arguments = argumentsOf(node);
    const auto model = query<ISensorModelArguments>(arguments);
    ComPtr<ISensorXform> sensor;
    if (const auto leaf = query<ILeafFunctionArguments>(arguments); leaf && !model) {
        ComPtr<IRasterInfo> info;
        ComPtr<IGeodataXform> xform;
        if (SUCCEEDED(leaf->get_RasterInfo(&info)) && info) info->get_GeodataXform(&xform);
        ComPtr<IUnknown> input;
        ComPtr<IRaster> raster;
        // The input is opened only if the raster information gave no sensor transform, and only
        // with a function to open it.
        if (!query<ISensorXform>(xform) && m_function && SUCCEEDED(leaf->get_Input(&input))
            && SUCCEEDED(m_function->Open(input.get(), &raster)))
            if (const auto source = query<IRaster2>(raster)) source->get_GeodataXform(&xform);
        sensor = query<ISensorXform>(xform);
    }
    double z = NAN;
    if (!(model && SUCCEEDED(model->get_ConstantZ(&z))) && !(sensor && SUCCEEDED(sensor->get_ConstantZ(&z)))) return S_OK;
    if (!m_zKnown) {
        // A height of 0 is kept only until another one turns up: 0, 35, 50 gives 35, while 0, 0
        // gives 0.
        if (!std::isnan(z) && (std::isnan(m_z) || m_z == 0)) m_z = z;
        return S_OK;
    }
    // A model whose height is NaN differs from any number, so it is set too.
    if (z == m_z) return S_OK;
    if (model) model->put_ConstantZ(m_z);
    else sensor->put_ConstantZ(m_z);
    if (const auto dataset = query<IFunctionRasterDataset>(node) ? query<IRasterDataset3>(node) : nullptr) dataset->RefreshRasterBlocks();
    return S_OK;
}

HRESULT BasicFunction::SynchronizeConstantZ(IUnknown* root, double& z) {
    if (!root) return E_INVALIDARG;
    SynchronizeConstantZOperator visitor(this, z);
    RETURN_IF_FAILED(ForeachDatasetName(root, &visitor));
    // A height given by the caller was already applied in the pass above.
    if (visitor.m_zKnown) return S_OK;
    z = visitor.m_z;
    visitor.m_zKnown = true;
    return std::isnan(z) ? S_OK : ForeachDatasetName(root, &visitor);  // NaN: no sensor model has a height
}

}
