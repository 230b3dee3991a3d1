/*
 * Keeps the state that operations share (name, arguments, output description and lists of
 * datasets) and moves it to and from a stream. Saving also records the geographic transformations
 * that are set in the process at that moment, taken from the shared environment and not from the
 * operation. Loading collects them in a holder that belongs to the operation, so they travel with
 * it to another process. Save and Load must handle the same fields in the same order, since the
 * record has no markers between them.
 */
#include "functions/operations/BasicOperation.h"
#include "frame/ErrorChain.h"
#include "functions/Values.h"
#include "util/Helpers.h"

inline namespace tessarin {

namespace {

constexpr int16_t streamVersion = 2;  // 1: without the transformations

using GeoTransformations = std::vector<std::pair<norvTransformDirection, ComPtr<IGeoTransformation>>>;

// Appends the transformations to the list in the order of the set. An environment without a set is
// a success that adds nothing.
HRESULT currentTransformations(GeoTransformations& list) {
    const auto environment = createObject<IDefaultTransformations>(CLSID_SpatialReferenceEnvironment);
    ComPtr<IGeoTransformationOperationSet> liveSet, set;
    if (!environment) return E_FAIL;
    RETURN_IF_FAILED(environment->get_Transformations(&liveSet));
    if (!liveSet) return S_OK;
    RETURN_IF_FAILED(CloneAs(liveSet.get(), &set));  // all threads share the live set and its position in the enumeration
    // The enumeration must start at the first entry, wherever the copied set stands.
    RETURN_IF_FAILED(set->Reset());
    for (norvTransformDirection direction{};;) {
        ComPtr<IGeoTransformation> transformation;
        RETURN_IF_FAILED(set->Next(&direction, &transformation));
        // The end is recognised by a null object, not by the result code.
        if (!transformation) return S_OK;
        list.emplace_back(direction, std::move(transformation));
    }
}

}

// The unique name matters because it also names the folder with the block files: two operations
// with one name would share that folder.
BasicOperation::BasicOperation(norvVeltisVersion oldest)
    : Implements(oldest), m_name(GetUniqueName()), m_inputDatasets(createObject<IArray>(CLSID_ObjectArray)),
      m_datasets(createObject<IArray>(CLSID_ObjectArray)) {}

HRESULT BasicOperation::get_Name(BSTR* name) { return answer(m_name, name); }
HRESULT BasicOperation::put_Name(BSTR name) { return guarded([&] { m_name = name; }); }
HRESULT BasicOperation::get_OperationType(norvBellmanOperationType* type) { return answer(m_operationType, type); }
// E_PENDING tells the caller that the output is not described yet. A null pointer goes on to
// answer.
HRESULT BasicOperation::get_RasterInfo(IRasterInfo** info) { return m_rasterInfo || !info ? answer(m_rasterInfo, info) : E_PENDING; }
HRESULT BasicOperation::get_InputDatasets(IArray** datasets) { return answer(m_inputDatasets, datasets); }
HRESULT BasicOperation::get_Datasets(IArray** datasets) { return answer(m_datasets, datasets); }
HRESULT BasicOperation::get_Arguments(IPropertySet** arguments) { return answer(m_arguments, arguments); }

HRESULT BasicOperation::Bind(IPropertySet* arguments) {
    if (!arguments) return E_INVALIDARG;
    m_arguments = arguments;
    // The mask and the rasterised shapes were derived from the previous arguments, so they must
    // not outlive them. The name and the output description stay.
    m_maskBlock.reset();
    shapes.clear();
    // The braces hold copies of the pointers, not of the lists, so the members' own lists are
    // emptied.
    for (const auto& list : {m_inputDatasets, m_datasets})
        if (list) RETURN_IF_FAILED(list->RemoveAll());
    return S_OK;
}

// Creating the keys on first use keeps them independent of the order in which static objects of
// other modules are initialised.
const BString& BasicOperation::s_bsMessagesKey() { static const BString key(L"Messages"); return key; }
const BString& BasicOperation::s_bsMessageTextsKey() { static const BString key(L"MessageTexts"); return key; }
const BString& BasicOperation::s_bsMessageSeveritiesKey() { static const BString key(L"MessageSeverities"); return key; }

HRESULT BasicOperation::chain(HRESULT failure, const wchar_t* message, const wchar_t* detail) {
    return RasterUtil::ChainError(nullptr, -1, failure, IBellmanOperation::iid, nullptr, message, detail);
}

// Stored record: version, name, arguments, description of the output; then the count of geographic transformations and each with its
// direction.

HRESULT BasicOperation::IsDirty() { return -1; }  // unknown
HRESULT BasicOperation::GetSizeMax(ULARGE_INTEGER*) { return E_NOTIMPL; }

HRESULT BasicOperation::Save(IStream* stream, BOOL clearDirty) {
    if (!stream) return E_POINTER;
    return guarded([&]() -> HRESULT {
        constexpr int16_t versions[]{-1, -1, -1, -1, -1, -1, -1, -1, -1, streamVersion};
        const int16_t version = HxStreamGetSaveVersion(HxStreamGetDocumentVersion(stream), int32_t(std::size(versions)), versions);
        // A -1 taken from the table ends here: the record cannot be written for that document
        // version.
        if (version < 1) return E_FAIL;
        // This check and the collection of the transformations come before the first write, so a
        // failure in either leaves the stream untouched.
        if (HoldsRaster(query<IUnknown>(m_arguments).get())) return E_NOINTERFACE;
        GeoTransformations transformations;
        RETURN_IF_FAILED(currentTransformations(transformations));
        RETURN_IF_FAILED(HxStreamWrite(stream, version));
        RETURN_IF_FAILED(HxStreamWrite(stream, m_name));
        RETURN_IF_FAILED(SaveObject(m_arguments.get(), stream, clearDirty));
        RETURN_IF_FAILED(SaveObject(m_rasterInfo.get(), stream, clearDirty));
        RETURN_IF_FAILED(HxStreamWrite(stream, int32_t(transformations.size())));
        for (const auto& [direction, transformation] : transformations) {
            RETURN_IF_FAILED(HxStreamWrite(stream, direction));
            RETURN_IF_FAILED(SaveObject(transformation.get(), stream, clearDirty));
        }
        return S_OK;
    });
}

HRESULT BasicOperation::Load(IStream* stream) {
    if (!stream) return E_POINTER;
    return guarded([&]() -> HRESULT {
        int16_t version = 0;
        int32_t count = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        // A record newer than this code may have a different layout, so none of its fields is
        // read.
        if (version > streamVersion) return E_FAIL;
        RETURN_IF_FAILED(HxStreamRead(stream, m_name));
        RETURN_IF_FAILED(LoadObject(stream, m_arguments));
        RETURN_IF_FAILED(LoadObject(stream, m_rasterInfo));
        // Corner, cell size and band count are not stored themselves but derived again. The origin
        // is the upper left corner: an extent from (10, 20) to (110, 220) gives m_originX = 10 and
        // m_originY = 220. Without a positive band count, the previous number stays.
        if (m_rasterInfo) {
            ComPtr<IEnvelope> extent;
            ComPtr<IPnt> cellSize;
            double right = 0, bottom = 0;
            int32_t bands = 0;
            m_rasterInfo->get_Extent(&extent);
            m_rasterInfo->get_CellSize(&cellSize);
            m_rasterInfo->get_BandCount(&bands);
            if (extent) extent->QueryCoords(&m_originX, &bottom, &right, &m_originY);
            if (cellSize) cellSize->QueryCoords(&m_cellWidth, &m_cellHeight);
            if (bands > 0) m_bandCount = bands;
        }
        // A record of version 1 ends here; reading a count would run into whatever follows it in
        // the stream.
        if (version < 2) return S_OK;
        const auto set = createObject<IGeoTransformationOperationSet>(CLSID_GeoTransformationOperationSet);
        if (!set) return E_FAIL;
        RETURN_IF_FAILED(HxStreamRead(stream, count));
        for (int32_t i = 0; i < count; ++i) {
            norvTransformDirection direction{};
            ComPtr<IGeoTransformation> transformation;
            RETURN_IF_FAILED(HxStreamRead(stream, direction));
            RETURN_IF_FAILED(LoadObject(stream, transformation));
            if (!transformation) return E_FAIL;
            // The notification is optional and comes before the transformation joins the set.
            if (const auto restored = query<ITransformationRestored>(transformation)) restored->Restored();
            RETURN_IF_FAILED(set->Set(direction, transformation.get()));
        }
        // With no transformations, no holder is created and m_transformations keeps its value.
        if (count < 1) return S_OK;
        m_transformations = createObject<ITransformationHolder>(CLSID_TransformationHolder);
        return m_transformations ? m_transformations->putref_Transformations(set.get(), 0) : E_FAIL;
    });
}

}
