/*
 * Carries out one pass of a block calculation per call. Operate takes the pass name from a
 * property set, stores it with the log in members that the other methods read, and lets runPass
 * choose the work. Initialization sets up a block and names a file for it; the iterating passes
 * load that file, change the block and save it again; Completion passes it to Complete and deletes
 * the file; Done removes the folder. A block lives between passes as this file, so the caller must
 * hand back the URI that Initialization returned.
 */
#include <chrono>
#include "functions/operations/BasicOperation.h"
#include "paths/SmallUtilities.h"
#include "util/Helpers.h"

inline namespace tessarin {

namespace {

// Replaces whatever status SaveBlock failed with, so callers see one code for every failed save.
constexpr HRESULT OPERATION_E_SAVE = HRESULT(0x80048037);
constexpr int32_t logLevel = 100;
// Written without a dot because holdsOnlyBlocks compares them with a bare extension; startBlock
// adds the dot itself.
constexpr const wchar_t *blockEnding = L"dat", *unfinishedEnding = L"part";

// A missing property and one that is not text both give an empty string, which the callers treat
// as "no block file".
String pathOf(IPropertySet* pass) {
    Variant value;
    return pass->GetProperty(L"URI"_bstr, value.Out()) == S_OK && value.IsText() ? value.Text() : String();
}

bool isPlainName(const wchar_t* name) {  // a folder name without a path
    return *name && !wcspbrk(name, L"/\\") && wcscmp(name, L".") != 0 && wcscmp(name, L"..") != 0;
}

// Guards the deletion in Clean: one subfolder or one file with another ending is enough to refuse.
// A folder that cannot be opened also counts as foreign, while an empty one passes.
bool holdsOnlyBlocks(const wchar_t* folder) {
    DirectoryCursor files;
    if (!files.Open(folder)) return false;
    while (files.Next()) {
        const String ending = FileSystemPath(files.GetName()).GetExtension(false);
        if (!files.IsDots() && (files.IsDirectory() || (ending != blockEnding && ending != unfinishedEnding))) return false;
    }
    return true;
}

}

bool BasicOperation::isLogging() const { return RasterUtil::WillLog(m_log.get(), logLevel); }

void BasicOperation::log(int32_t code, const wchar_t* text, const wchar_t* subject) {
    if (isLogging()) m_log->Write(logLevel, code, BString(String(text) + subject));
}

HRESULT BasicOperation::Operate(IPropertySet* pass, int32_t parameter, VARIANT* result) {
    if (!result) return E_POINTER;
    if (!pass) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        Variant value;
        pass->GetProperty(L"DCServerLog"_bstr, value.Out());
        m_log = query<ILog>(value.Object());
        m_passParameter = parameter;
        // A mask cached by an earlier pass must not be applied in this one, whose arguments may
        // differ.
        m_maskBlock.reset();
        pass->GetProperty(L"Pass"_bstr, value.Out());
        if (!value.IsText()) return E_INVALIDARG;

        ComPtr<IPropertySet> results;
        // The caller gets this set before the pass runs, and so holds it even if the pass fails.
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, results));
        *result = Variant(results).Detach();
        m_pass = value.Text();
        log(300005, L"BasicOperation::Operate: pass : ", m_pass);
        const auto start = std::chrono::steady_clock::now();
        // The inner guard turns an exception into a status here, so that the end is still logged
        // and the time still reported.
        const HRESULT status = guarded([&] { return runPass(pass, results.get()); });
        const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - start).count();
        log(300004, L"BasicOperation::Operate: Done : ", L"");
        // Whole seconds, cut off: a pass of 1.9 seconds reports 1.
        results->SetProperty(L"cWorkerSeconds"_bstr, Variant(int64_t(seconds)));
        return status;
    });
}

HRESULT BasicOperation::runPass(IPropertySet* pass, IPropertySet* result) {
    const auto is = [&](const wchar_t* name) { return m_pass.CompareNoCase(name) == 0; };
    if (is(L"Done")) return Clean(pass, result);
    if (is(L"Completion")) return Finish(pass, result);
    if (is(L"Cumulative")) return Cumulative(pass, result);
    ComPtr<IBellmanBlock> block;
    String path;
    if (is(L"Initialization")) RETURN_IF_FAILED(startBlock(pass, result, block, path));
    else if (path = pathOf(pass); !path.IsEmpty()) {
        // A missing file is no error: block stays null, and processBlock then makes one if the
        // pass brings Blocks, or returns S_FALSE.
        const HRESULT status = LoadBlock(path, &block);
        if (FAILED(status) && status != STG_E_FILENOTFOUND) return chain(status, nullptr, path);  // the block exists, but cannot be read
    }
    return processBlock(pass, result, block, path);
}

HRESULT BasicOperation::blockFolder(IPropertySet* pass, String& folder) {
    // The name becomes a folder below the session directory, so a separator or ".." in it would
    // lead to another place. Clean repeats this test before it deletes.
    if (!isPlainName(m_name)) return E_INVALIDARG;
    Variant session;
    pass->GetProperty(L"DCSessionDir"_bstr, session.Out());
    // An empty variant converts to an empty string, so a missing session directory also falls back
    // to the temporary folder.
    if (FAILED(VariantChangeTypeEx(&session, &session, 0, 0, VT_BSTR)) || session.Text().IsEmpty()) {
        const auto helper = createObject<IOperationHelper>(CLSID_OperationHelper);
        BString temporaryFolder;
        if (!helper) return E_FAIL;
        RETURN_IF_FAILED(helper->get_TemporaryFolder(&temporaryFolder));
        session = Variant(temporaryFolder);
    }
    FileSystemPath path(session.Text());
    path.AppendFile(m_name);
    folder = path.Text();
    return S_OK;
}

HRESULT BasicOperation::startBlock(IPropertySet* pass, IPropertySet* result, ComPtr<IBellmanBlock>& block, String& path) {
    String folder;
    // Initialize comes first, so that its failure leaves no folder behind.
    if (const HRESULT status = Initialize(pass, &block); FAILED(status)) return chain(status);
    if (const HRESULT status = blockFolder(pass, folder); FAILED(status)) return chain(status, nullptr, m_name);
    if (!FileExists(folder)) {
        CreateDirectoryW(folder);
        log(300006, L"BasicOperation::Initialization: creating temp block dir : ", folder);
    }
    // This only settles the name, for example "<session>/<m_name>/<unique>.dat". The file itself
    // is written by SaveBlock at the end of processBlock.
    FileSystemPath file(folder);
    file.AppendFile(GetUniqueName() + L"." + blockEnding);
    path = file.Text();
    return result->SetProperty(L"URI"_bstr, Variant(static_cast<const wchar_t*>(path)));
}

HRESULT BasicOperation::processBlock(IPropertySet* pass, IPropertySet* result, ComPtr<IBellmanBlock>& block, const wchar_t* path) {
    ComPtr<IArray> strips, edges;
    GetValue(pass, L"Blocks", &strips);
    if (!block) {
        if (!strips) return S_FALSE;
        if (const HRESULT status = MakeBlock(pass, &block); FAILED(status)) return chain(status, nullptr, L"CreateBlock error");
        if (!block) return E_FAIL;
    }

    const bool isFirst = m_pass.CompareNoCase(L"Initialization") == 0;
    // Filled by Assign or Iterate and then read by GenerateChangeBlocks, which derives from it the
    // edges to report; it starts at zero so that untouched entries mean no change.
    int32_t changes[8]{};
    const HRESULT changed = m_pass.CompareNoCase(L"Assignment") == 0 ? Assign(pass, block.get(), changes, result)
                                                                     : Iterate(pass, block.get(), strips.get(), changes, result);
    if (FAILED(changed)) return chain(changed);
    // S_OK means that cells changed, any other success code that none did. With
    // norvBellmanNoInitialPropagation the first pass saves its block but reports no edges.
    if (changed == S_OK && !(isFirst && m_operationType == norvBellmanNoInitialPropagation)) {
        const HRESULT status = GenerateChangeBlocks(block.get(), changes, &edges);
        if (FAILED(status)) return chain(status);
        if (edges) RETURN_IF_FAILED(result->SetProperty(L"Blocks"_bstr, Variant(edges)));
    }
    if (changed != S_OK && !isFirst) return S_OK;  // unchanged: the older file remains valid, but the first pass has none
    const HRESULT status = SaveBlock(path, block.get());
    return FAILED(status) ? chain(OPERATION_E_SAVE, nullptr, L"Possibly out of disk space.") : S_OK;
}

HRESULT BasicOperation::Finish(IPropertySet* pass, IPropertySet* result) {
    const String path = pathOf(pass);
    ComPtr<IBellmanBlock> block;
    ComPtr<IArray> statistics;
    if (path.IsEmpty()) return S_FALSE;
    const HRESULT status = LoadBlock(path, &block);
    if (status == STG_E_FILENOTFOUND) return S_FALSE;
    if (FAILED(status)) return chain(status, nullptr, path);
    // Without the argument this stays null, and SaveAs skips the statistics when it is given a
    // null array.
    if (True(m_arguments.get(), L"ComputeStatistics", false)) RETURN_IF_FAILED(HxCreateInstance(CLSID_PersistableArray, statistics));
    // The file is deleted only after this has succeeded, so a failed Completion still finds its
    // block when it is repeated.
    RETURN_IF_FAILED(Complete(pass, block.get(), statistics.get()));
    if (!DeleteFileW(path)) chain(E_FAIL, L"Failed to delete temp file.", path);  // the block itself has been written
    if (statistics) RETURN_IF_FAILED(result->SetProperty(L"StatsHistograms"_bstr, Variant(statistics)));
    return result->SetProperty(L"BlockSaved"_bstr, Variant(int32_t(1)));
}

HRESULT BasicOperation::Clean(IPropertySet* pass, IPropertySet*) {
    CommandCache::RemoveAll();
    shapes.clear();
    const String path = pathOf(pass);
    const String folder = path.IsEmpty() ? String() : FileSystemPath(path).GetPath(false);
    // Deletes only a folder that blockFolder could have named. With m_name "flow", the URI
    // "C:/tmp/flow/x.dat" leads to the folder "flow" and matches, whereas "C:/tmp/x.dat" leads to
    // "tmp" and ends with S_FALSE. The caches above are cleared in either case.
    if (folder.IsEmpty() || !isPlainName(m_name) || FileSystemPath(folder).GetFile() != m_name) return S_FALSE;
    // An earlier Done pass may have removed the folder already, which counts as success.
    if (!FileExists(folder)) return S_OK;
    if (!holdsOnlyBlocks(folder)) return S_FALSE;
    log(300000, L"BasicOperation::Clean deleting temp data: ", folder);
    File::DeleteDirectory(folder);
    return S_OK;
}

HRESULT BasicOperation::Cumulative(IPropertySet* pass, IPropertySet*) {
    const std::pair<BSTR, uint64_t*> counters[]{
        {L"cCellsSaved"_bstr, &m_cellsSaved}, {L"cWorkerSeconds"_bstr, &m_workerSeconds}, {L"cRequestSeconds"_bstr, &m_requestSeconds}};
    for (const auto& [name, counter] : counters) {
        Variant value;
        pass->GetProperty(name, value.Out());
        // An empty variant converts to 0, so a missing counter is reset. A value that cannot be
        // converted ends the loop, and the counters after it keep their old values.
        RETURN_IF_FAILED(VariantChangeTypeEx(&value, &value, 0, 0, VT_UI8));
        *counter = value.ullVal;
    }
    return S_OK;
}

// With this implementation an Assignment pass ends in processBlock with E_NOTIMPL, before anything
// is saved.
HRESULT BasicOperation::Assign(IPropertySet*, IBellmanBlock*, int32_t*, IPropertySet*) { return E_NOTIMPL; }
HRESULT BasicOperation::InitializeHistogramInfo(IRasterCalcStatsHistogramImpl*, int32_t) { return S_OK; }
HRESULT BasicOperation::get_NoData(VARIANT*) { return S_FALSE; }

}
