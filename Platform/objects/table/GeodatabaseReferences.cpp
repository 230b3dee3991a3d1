/*
 * Stores spatial references in the geodatabase and finds them again by id. registerReference
 * completes a reference, returns the id of an equal one if there is one, and otherwise writes two
 * records under a new id: text for other programs and the serialized object, which keeps the
 * domains too. findReference looks in the list of known references first, then for the object and
 * last for the text. It hands out copies, so that callers cannot change the references in the
 * list.
 */
#include <sqlite3.h>
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/spatialref/environment.h"
#include "objects/spatialref/spatialref.h"
#include "objects/streams/streams.h"
#include "objects/table/GeodatabaseTables.h"
#include "objects/table/copies.h"

inline namespace tessarin {

namespace tables {
namespace {

// Stored references are complete: undefined domains get the simplest ones.
ComPtr<ISpatialReference> completeReference(ISpatialReference* reference) {
    // Works on a copy, because the caller's reference must not get domains it did not have.
    ComPtr<ISpatialReference> complete = copyOf(ComPtr<ISpatialReference>(reference));
    // The flags start as true, so a domain is left alone if the question about it fails.
    VARIANT_BOOL xy = VARIANT_TRUE, z = VARIANT_TRUE, m = VARIANT_TRUE;
    complete->get_HasXYDomain(&xy);
    complete->get_HasZDomain(&z);
    complete->get_HasMDomain(&m);
    if (!xy) complete->PutXYOriginAndUnits(0, 0, 1);
    if (!z) complete->PutZOriginAndUnits(0, 1);
    if (!m) complete->PutMOriginAndUnits(0, 1);
    return complete;
}

// Returns an empty string on failure, which registerReference turns into an error before it
// commits.
std::string toBytes(IUnknown* object) {
    ComPtr<IMemoryBlobStream> blob;
    void* data = nullptr;
    int32_t size = 0;
    if (FAILED(HxCreateInstance(CLSID_MemoryBlobStream, blob)) || FAILED(SaveObject(object, blob.get(), true))
        || FAILED(blob->GetMemory(&data, &size)))
        return {};
    return std::string(static_cast<const char*>(data), size_t(size));
}

// Returns null if the bytes cannot be loaded; findReference then tries the text of the same id.
ComPtr<ISpatialReference> fromBytes(const void* data, int size) {
    ComPtr<IMemoryBlobStream> blob;
    ComPtr<ISpatialReference> reference;
    if (SUCCEEDED(HxCreateInstance(CLSID_MemoryBlobStream, blob)) && SUCCEEDED(blob->ImportMemory(data, size)))
        LoadObject(blob.get(), reference);
    return reference;
}

}

HRESULT GeodatabaseTables::findReference(int32_t srid, ISpatialReference** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    const ReadAccess reader(*this);
    // With a lent connection, the search is repeated on that object, so that its own statements
    // and its own list are used.
    if (&*reader != this) return static_cast<GeodatabaseTables&>(*reader).findReference(srid, result);
    for (const auto& [id, reference] : references)
        if (id == srid) return copyOf(reference).copyTo(result);

    ComPtr<ISpatialReference> reference;
    // GeoPackages of other programs have no norv_references until something is written to them.
    if (hasOwnTables) {
        Statement find;
        RETURN_IF_FAILED(prepare("SELECT reference FROM norv_references WHERE srs_id = ?1", find));
        sqlite3_bind_int(find, 1, srid);
        if (nextRow(find)) reference = fromBytes(sqlite3_column_blob(find, 0), sqlite3_column_bytes(find, 0));
    }
    if (!reference) {  // registered by another program
        String text;
        ComPtr<ISpatialReferenceFactory> factory;
        // Files with references that WKT 1 cannot express have a second column for WKT 2.
        for (const std::string column : {"definition", "definition_12_063"}) {
            Statement find;
            // The second column is missing from many files. Preparing the query fails there, and
            // the loop just goes on. It is not asked if the first one gave a usable text.
            if (text.IsEmpty() && SUCCEEDED(prepare("SELECT " + column + " FROM gpkg_spatial_ref_sys WHERE srs_id = ?1", find))) {
                sqlite3_bind_int(find, 1, srid);
                if (nextRow(find)) text = String816(reinterpret_cast<const char*>(sqlite3_column_text(find, 0)));
                // registerReference writes this word when a reference has no text, so it counts as
                // none.
                if (text == L"undefined") text = L"";
            }
        }
        if (text.IsEmpty()) return DATASET_E_MISSING;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory));
        RETURN_IF_FAILED(factory->CreateFromText(BString(text), &reference));
    }
    references.emplace_back(srid, reference);
    return copyOf(reference).copyTo(result);
}

HRESULT GeodatabaseTables::registerReference(ISpatialReference* reference, int32_t* srid) {
    RETURN_IF_FAILED(answer(0, srid));
    if (!reference) return E_INVALIDARG;
    const WriteAccess access(*this);
    RETURN_IF_FAILED(access.result);
    // Both sides of the comparison below are complete: references stored earlier went through the
    // same step, so undefined domains do not make two equal references differ.
    const ComPtr<ISpatialReference> storedReference = completeReference(reference);
    Change change(*this);
    RETURN_IF_FAILED(change.begin());

    // The ids are read to the end and the statement is closed before findReference runs its own
    // queries on the connection.
    std::vector<int32_t> ids;
    {
        Statement list;
        RETURN_IF_FAILED(prepare("SELECT srs_id FROM norv_references", list));
        while (nextRow(list)) ids.push_back(sqlite3_column_int(list, 0));
    }
    for (const int32_t id : ids) {
        ComPtr<ISpatialReference> candidate;
        if (findReference(id, &candidate) == S_OK && sameValue(candidate, storedReference)) {
            *srid = id;
            return change.commit();
        }
    }

    // A reference with the code 4326 gets the id 4326 if norv_references does not have it yet. If
    // it does, for instance with another domain, the id is one above the larger of 100000 and the
    // highest id in use: 100001 in a new file.
    int32_t code = 0, bytes = 0;
    int64_t useCount = 0, id = 0;
    BString name, text;
    storedReference->get_FactoryCode(&code);
    storedReference->get_Name(&name);
    if (auto source = query<ISpatialReferenceExport>(storedReference)) source->Export(&text, &bytes);
    if (code > 0) RETURN_IF_FAILED(queryNumber("SELECT count(*) FROM norv_references WHERE srs_id = " + std::to_string(code), useCount));
    if (code > 0 && !useCount) id = code;
    else RETURN_IF_FAILED(queryNumber("SELECT max(100000, (SELECT max(srs_id) FROM gpkg_spatial_ref_sys)) + 1", id));

    Statement describe, insert;
    // The row may exist already, as 4326 does in each new file, and is then kept. The complete
    // reference goes into norv_references in any case.
    RETURN_IF_FAILED(prepare(
        "INSERT OR IGNORE INTO gpkg_spatial_ref_sys(srs_name, srs_id, organization, organization_coordsys_id, definition) VALUES (?1, ?2, ?3, ?4, ?5)",
        describe));
    const std::string title = String(name).ToUtf8(), definition = text.IsEmpty() ? "undefined" : String(text).ToUtf8();
    // SQLITE_STATIC spares a copy, so title and definition must live until the statement has run.
    sqlite3_bind_text(describe, 1, title.data(), int(title.size()), SQLITE_STATIC);
    sqlite3_bind_int64(describe, 2, id);
    sqlite3_bind_text(describe, 3, code > 0 ? "EPSG" : "NONE", -1, SQLITE_STATIC);
    sqlite3_bind_int64(describe, 4, code > 0 ? code : id);
    sqlite3_bind_text(describe, 5, definition.data(), int(definition.size()), SQLITE_STATIC);
    RETURN_IF_FAILED(run(describe));
    const std::string record = toBytes(storedReference.get());
    if (record.empty()) return E_FAIL;
    RETURN_IF_FAILED(prepare("INSERT INTO norv_references VALUES (?1, ?2)", insert));
    sqlite3_bind_int64(insert, 1, id);
    sqlite3_bind_blob(insert, 2, record.data(), int(record.size()), SQLITE_STATIC);
    RETURN_IF_FAILED(run(insert));
    RETURN_IF_FAILED(change.commit());
    // findReference may have listed this id with the reference it made from the text, which lacks
    // the stored domains. The next search has to load the stored object instead.
    references.erase(std::remove_if(references.begin(), references.end(), [&](const auto& entry) { return entry.first == id; }),
                     references.end());
    *srid = int32_t(id);
    return S_OK;
}

}

}
