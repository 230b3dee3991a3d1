#include <algorithm>
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/base/base.h"
#include "objects/property/arrays.h"
#include "objects/table/FieldInfo.h"
#include "objects/table/table.h"
#include "objects/workspace/factories.h"
#include "objects/workspace/workspace.h"

inline namespace tessarin {

namespace tables {
namespace {

enum class TableStorage { Geodatabase, DbaseFolder, TextFolder };
TableStorage storageOf(IWorkspace* workspace) {
    norvWorkspaceType type = norvWorkspaceLocalDatabase;
    if (workspace) workspace->get_Type(&type);
    if (type != norvWorkspaceFolder) return TableStorage::Geodatabase;
    ComPtr<IWorkspaceFactory> factory;
    ComPtr<IUID> id;
    GUID clsid{};
    if (workspace->get_WorkspaceFactory(&factory) == S_OK && factory->get_ClassID(&id) == S_OK) id->GetGuid(&clsid, 0);
    return clsid == CLSID_TextFileWorkspaceFactory ? TableStorage::TextFolder : TableStorage::DbaseFolder;
}

class FieldChecker final : public ComObject<FieldChecker, IFieldChecker> {
public:
    HRESULT putref_Workspace(IWorkspace* given) override { workspace = given; return S_OK; }
    HRESULT get_InvalidCharacters(BSTR* characters) override { return answer(invalid, characters); }
    HRESULT put_InvalidCharacters(BSTR characters) override { invalid = characters; return S_OK; }
    HRESULT get_InvalidStartingCharacters(BSTR* characters) override { return answer(invalidAtStart, characters); }
    HRESULT put_InvalidStartingCharacters(BSTR characters) override { invalidAtStart = characters; return S_OK; }

    HRESULT ValidateTableName(BSTR name, BSTR* valid, int32_t* problem) override {
        if (!valid || !problem) return E_POINTER;
        *valid = nullptr;
        *problem = 0;
        if (!name || !*name) return E_INVALIDARG;
        return guarded([&] {
            const bool allowsDots = storageOf(workspace.get()) != TableStorage::Geodatabase;
            const String corrected = unique(correct(name, L'T', allowsDots), INT32_MAX, [&](const String& other) {
                ComPtr<ITable> table;
                auto existing = query<ITableWorkspace>(workspace);
                return existing && existing->OpenTable(BString(other), &table) == S_OK;
            });
            *problem = corrected == String(name) ? 0 : 1;
            return answer(corrected, valid);
        });
    }

    HRESULT Validate(IFields* fields, IUnknown** errors, IFields** valid) override {
        if (!errors || !valid) return E_POINTER;
        *errors = nullptr;
        *valid = nullptr;
        if (!fields) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            const int32_t longest = storageOf(workspace.get()) == TableStorage::DbaseFolder ? 10 : INT32_MAX;
            FieldInfos checked;
            ComPtr<IStringArray> problems;
            for (FieldInfo& field : describe(fields)) {
                const String given = field.name;
                field.name = unique(correct(given, L'F', false), longest,
                                    [&](const String& other) { return findField(checked, other) >= 0; });
                if (field.name != given) {
                    if (!problems) RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, problems));
                    problems->Add(BString(given + L" -> " + field.name));
                }
                checked.push_back(std::move(field));
            }
            RETURN_IF_FAILED(makeFields(checked).copyTo(valid));
            return ComPtr<IUnknown>(problems).copyTo(errors);
        });
    }

private:
    String correct(const String& name, wchar_t start, bool allowsDots) const {
        String result;
        for (int32_t i = 0; i < name.Length(); ++i) {
            const wchar_t c = name[i];
            const bool isLetter = (c | 32) >= L'a' && (c | 32) <= L'z',
                       isOther = (c >= L'0' && c <= L'9') || c == L'_' || uint32_t(c) >= 0x80 || (allowsDots && c == L'.');
            result += (isLetter || isOther) && invalid.Find(c) < 0 ? c : L'_';
        }
        const wchar_t first = result[0];
        const bool startsWell = ((first | 32) >= L'a' && (first | 32) <= L'z') || uint32_t(first) >= 0x80;
        return startsWell && invalidAtStart.Find(first) < 0 ? result : String() + start + result;
    }

    // `longest` is in bytes, as stored.
    template <class Taken> static String unique(const String& name, int32_t longest, Taken&& isTaken) {
        const auto cut = [&](const String& ending) {
            String start = name;
            while (int64_t(start.ToUtf8().size()) + ending.Length() > longest) start = start.Left(start.Length() - 1);
            return start + ending;
        };
        String candidate = cut(L"");
        for (int32_t number = 1; isTaken(candidate); ++number) candidate = cut(String().Format(L"_%d", number));
        return candidate;
    }

    ComPtr<IWorkspace> workspace;
    String invalid, invalidAtStart;
};
const RegisterClass<FieldChecker> registration{CLSID_FieldChecker, L"FieldChecker"};

}
}

}
