/*
 * Corrects names of tables and fields so that the storage of a workspace can hold them. Both
 * checks replace characters that are not allowed, put a letter in front if needed, and then
 * shorten or number the name until it is free. The workspace and the invalid characters have to be
 * set before, as they decide which rules apply. The results are new strings and fields; the
 * caller's fields keep their names.
 */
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
// Without a workspace, the rules for geodatabases apply. A folder counts as one of dBase files,
// which has the tightest limit on field names, unless its factory identifies itself as the one for
// text files.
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
    HRESULT putref_Workspace(IWorkspace* newWorkspace) override { workspace = newWorkspace; return S_OK; }
    HRESULT get_InvalidCharacters(BSTR* characters) override { return answer(invalidCharacters, characters); }
    HRESULT put_InvalidCharacters(BSTR characters) override { invalidCharacters = characters; return S_OK; }
    HRESULT get_InvalidStartingCharacters(BSTR* characters) override { return answer(invalidStartCharacters, characters); }
    HRESULT put_InvalidStartingCharacters(BSTR characters) override { invalidStartCharacters = characters; return S_OK; }

    HRESULT ValidateTableName(BSTR name, BSTR* valid, int32_t* problem) override {
        if (!valid || !problem) return E_POINTER;
        *valid = nullptr;
        *problem = 0;
        if (!name || !*name) return E_INVALIDARG;
        return guarded([&] {
            const bool allowsDots = storageOf(workspace.get()) != TableStorage::Geodatabase;
            // A name is taken if a table of that name can be opened. Without an ITableWorkspace to
            // ask, the name is only corrected.
            const String validName = unique(correct(name, L'T', allowsDots), INT32_MAX, [&](const String& candidate) {
                ComPtr<ITable> table;
                auto tableWorkspace = query<ITableWorkspace>(workspace);
                return tableWorkspace && tableWorkspace->OpenTable(BString(candidate), &table) == S_OK;
            });
            *problem = validName == String(name) ? 0 : 1;
            return answer(validName, valid);
        });
    }

    HRESULT Validate(IFields* fields, IUnknown** errors, IFields** valid) override {
        if (!errors || !valid) return E_POINTER;
        *errors = nullptr;
        *valid = nullptr;
        if (!fields) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            const int32_t maxLength = storageOf(workspace.get()) == TableStorage::DbaseFolder ? 10 : INT32_MAX;
            FieldInfos newFields;
            ComPtr<IStringArray> problems;
            for (FieldInfo& field : describe(fields)) {
                const String oldName = field.name;
                // Each name is compared with those accepted before it, ignoring case, so the first
                // one keeps its name: "Name" and "NAME" become "Name" and "NAME_1".
                field.name = unique(correct(oldName, L'F', false), maxLength,
                                    [&](const String& candidate) { return findField(newFields, candidate) >= 0; });
                if (field.name != oldName) {
                    if (!problems) RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, problems));
                    problems->Add(BString(oldName + L" -> " + field.name));
                }
                newFields.push_back(std::move(field));
            }
            RETURN_IF_FAILED(makeFields(newFields).copyTo(valid));
            return ComPtr<IUnknown>(problems).copyTo(errors);
        });
    }

private:
    String correct(const String& name, wchar_t start, bool allowsDots) const {
        String result;
        for (int32_t i = 0; i < name.Length(); ++i) {
            const wchar_t c = name[i];
            // Setting the bit 32 turns A to Z into a to z, so one range covers both cases.
            const bool isLetter = (c | 32) >= L'a' && (c | 32) <= L'z',
                       isOther = (c >= L'0' && c <= L'9') || c == L'_' || uint32_t(c) >= 0x80 || (allowsDots && c == L'.');
            result += (isLetter || isOther) && invalidCharacters.Find(c) < 0 ? c : L'_';
        }
        const wchar_t first = result[0];
        // Digits, underscores and dots may not come first: the field name "2020 sales" becomes
        // "2020_sales" and then "F2020_sales".
        const bool startsWithLetter = ((first | 32) >= L'a' && (first | 32) <= L'z') || uint32_t(first) >= 0x80;
        return startsWithLetter && invalidStartCharacters.Find(first) < 0 ? result : String() + start + result;
    }

    // `maxLength` is in bytes, as stored.
    template <class Taken> static String unique(const String& name, int32_t maxLength, Taken&& isTaken) {
        // Shortens the name but keeps the ending, which is ASCII, so its length is also its number
        // of bytes. With a limit of 10, "F2020_sales" becomes "F2020_sale" or, if that is taken,
        // "F2020_sa_1".
        const auto cut = [&](const String& ending) {
            String start = name;
            while (int64_t(start.ToUtf8().size()) + ending.Length() > maxLength) start = start.Left(start.Length() - 1);
            return start + ending;
        };
        String candidate = cut(L"");
        // Each attempt starts from the full name, so the endings do not pile up: _2 replaces _1.
        for (int32_t number = 1; isTaken(candidate); ++number) candidate = cut(String().Format(L"_%d", number));
        return candidate;
    }

    ComPtr<IWorkspace> workspace;
    String invalidCharacters, invalidStartCharacters;
};
const RegisterClass<FieldChecker> registration{CLSID_FieldChecker, L"FieldChecker"};

}
}

}
