/*
 * Offers three independent helpers: a test whether a dataset's files can be written, a bridge from
 * server log messages to the event log, and the construction of a spatial reference from its JSON
 * form.
 */
#include <unistd.h>
#include "com/factory.h"
#include "halvex/String.h"
#include "marvosk/marvosk.h"
#include "objects/json/json.h"
#include "objects/spatialref/environment.h"
#include "objects/spatialref/spatialref.h"
#include "objects/workspace/names.h"
#include "os/files.h"
#include "yorb/yorb.h"

inline namespace tessarin {

bool FdaCoreUtil::UserIsOwner(IDatasetName* name) {
    if (!name) return false;
    BString file, folder;
    ComPtr<IWorkspaceName> workspace;
    // Stays in force if there is no workspace name; the path is then the dataset's name alone.
    norvWorkspaceType type = norvWorkspaceFolder;
    name->get_Name(&file);
    if (name->get_WorkspaceName(&workspace) == S_OK && workspace) {
        workspace->get_PathName(&folder);
        workspace->get_Type(&type);
    }
    if (type == norvWorkspaceRemoteDatabase) return false;
    FileSystemPath path(folder);
    // In a folder workspace the dataset is a file of its own; otherwise the workspace path itself
    // is tested.
    if (type == norvWorkspaceFolder) { if (path.IsEmpty()) path = FileSystemPath(file); else path.AppendFile(file); }
    if (!path.Exists()) path = FileSystemPath(path.GetPath(false));
    // access() checks the rights of the real user, not of the effective one.
    return access(HostPath(path).c_str(), W_OK) == 0;
}

void JovCoreUtil::AddServerLog(int32_t level, const wchar_t* source, int32_t code, const wchar_t* message) {
    constexpr int32_t error = 1, warning = 3;
    // Levels up to 2 are written as 1, higher ones as 3.
    EventLog::Write(level <= 2 ? error : warning, message, L"Geodatabase.ServerLog", source, code, false);
}

HRESULT JSONHandlerHelpersJOV::ParseSpatialReference(IJSONObject* json, IJSONConverterGeometry*, ISpatialReferenceFactory2* factory,
                                                     ISpatialReference** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (!json || !factory) return E_INVALIDARG;
    ComPtr<ISpatialReference> reference;
    for (const BSTR member : {L"latestWkid"_bstr, L"wkid"_bstr}) {
        int32_t code = 0;
        // A code that the factory cannot resolve leaves the reference null, so the next member is
        // tried, and finally the text.
        if (!reference && json->GetLong(member, &code, nullptr) == S_OK) factory->CreateSpatialReference(code, &reference);
    }
    BString text;
    if (!reference && json->GetString(L"wkt"_bstr, &text, nullptr) == S_OK) factory->CreateFromText(text, &reference);
    if (!reference) return E_INVALIDARG;
    for (const BSTR member : {L"latestVcsWkid"_bstr, L"vcsWkid"_bstr}) {
        int32_t code = 0;
        ComPtr<IVerticalCoordinateSystem> heights;
        if (json->GetLong(member, &code, nullptr) != S_OK || factory->CreateVerticalCoordinateSystem(code, &heights) != S_OK) continue;
        // The first code that yields a vertical system wins. Having none is no error, and a
        // reference without IVerticalAccess is returned as it is.
        if (auto vertical = query<IVerticalAccess>(reference)) vertical->putref_VerticalCoordinateSystem(heights.get());
        break;
    }
    return reference.copyTo(result);
}
}
