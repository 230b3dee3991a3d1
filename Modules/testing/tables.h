#pragma once
#include <filesystem>
#include <string>
#include <utility>
#include <vector>
#include "platform.h"

inline namespace tessarin {

namespace testing_support {

ComPtr<IWorkspace> openWorkspace(const GUID& factory, const std::filesystem::path& path);
ComPtr<IWorkspace> openFolder(const std::filesystem::path& path);  // a folder of rasters
ComPtr<IWorkspace> openTableFolder(const std::filesystem::path& path);  // of dBase tables
ComPtr<IWorkspace> makeGeodatabase(const std::filesystem::path& folder, const char* name = "test");
ComPtr<IWorkspace> memoryWorkspace();

// makeTable(folder, L"a.vat", {{L"Value", norvFieldInteger}, {L"Class", norvFieldText}}, {{1, L"water"}, {2, L"wood"}})
// wkid: the spatial reference of the shapes; 0: unknown
ComPtr<ITable> makeTable(IWorkspace* workspace, const wchar_t* name, const std::vector<std::pair<const wchar_t*, norvFieldType>>& fields,
                         const std::vector<std::vector<Variant>>& rows = {}, int32_t wkid = 0);

// "1 water / 2 wood": the named fields of every row.
std::string rows(ITable* table, const std::vector<const wchar_t*>& fields, const wchar_t* where = nullptr);

}

}
