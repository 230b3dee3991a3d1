/*
 * Changes and deletes rows through SQL, handles transactions, and finds the extreme values of a
 * field. Updates and deletions build a statement up to the opening bracket of an IN list, and a
 * shared helper completes it with batches of identifiers and runs it. The bulk functions open no
 * transaction themselves, so a caller who needs all batches or none has to put one around them.
 * TransactionHelper ties a transaction to a scope, while BeginTransaction and CommitTransaction
 * keep no state of their own.
 */
#include "paths/BulkEdits.h"
#include "functions/Values.h"
#include "paths/SqlNames.h"

inline namespace tessarin {

namespace {

// Runs the statement for all identifiers of the set, a thousand at a time.
HRESULT runBatches(IWorkspace* workspace, const String& prefix, IFIDSet* identifiers, ITrackCancel* tracker) {
    // 2500 identifiers give statements with 1000, 1000 and 500 of them; a fourth pass then finds
    // none and ends the loop.
    constexpr int32_t batchSize = 1000;
    for (;;) {
        // Starts as true so that the loop also runs without a tracker. Cancelling takes effect
        // between statements: batches that already ran are not undone here.
        VARIANT_BOOL goOn = VARIANT_TRUE;
        if (tracker) tracker->Continue(&goOn);
        if (!goOn) return E_ABORT;
        String statement = prefix;
        int32_t count = 0;
        // The count is tested before Next is called. The other way round, a full batch would take
        // one more identifier from the set and lose it.
        for (int64_t id = 0; count < batchSize && identifiers->Next(&id) == S_OK; ++count)
            statement += String().Format(count ? L",%lld" : L"%lld", id);
        // Also covers an empty set, for which "IN ( )" would not be valid SQL.
        if (count == 0) return S_OK;
        RETURN_IF_FAILED(workspace->ExecuteSQL(BString(statement + L" )")));
    }
}

// Without brackets, conditions added to "A OR B" would only apply to B.
bool needsBrackets(const String& condition) {
    // An OR counts only outside quotes and brackets: "A = 1 OR B = 2" gives true, "A = 'x or y'
    // AND (B = 1 OR C = 2)" gives false. The characters around it must not belong to a word, so
    // "FLOOR" and "ORDER" do not count.
    int32_t depth = 0;
    wchar_t quote = 0;
    for (int32_t i = 0; i < condition.Length(); ++i) {
        const wchar_t c = condition[i];
        // A quote ends at the same character that began it. The doubled quote in 'it''s' ends the
        // text and begins it again at once, so the state is right afterwards.
        if (quote) quote = c == quote ? 0 : quote;
        else if (c == L'\'' || c == L'"') quote = c;
        else if (c == L'(') ++depth;
        else if (c == L')') --depth;
        else if (depth == 0 && LowerCase(c) == L'o' && LowerCase(condition[i + 1]) == L'r'
                 && (i == 0 || !(IsWordCharacter(condition[i - 1]) || condition[i - 1] == L'_'))
                 && !(IsWordCharacter(condition[i + 2]) || condition[i + 2] == L'_'))
            return true;
    }
    return false;
}

HRESULT fieldRange(ITable* table, const wchar_t* field, double& smallest, double& largest) {
    const BString name(field);
    int32_t index = -1;
    if (FAILED(table->FindField(name, &index)) || index < 0) return E_FAIL;
    const auto filter = createObject<IQueryFilter>(CLSID_QueryFilter);
    ComPtr<ICursor> rows;
    // The filter merely limits the fields that are read; if it could not be created, the search
    // runs without one.
    if (filter) filter->put_SubFields(name);
    if (FAILED(table->Search(filter.get(), VARIANT_TRUE, &rows)) || !rows) return E_FAIL;
    // A table without usable values gives 0 for both, with S_OK.
    smallest = largest = 0;
    bool isFirst = true;
    for (ComPtr<IRow> row; rows->NextRow(&row) == S_OK && row;) {
        Variant value;
        if (FAILED(row->get_Value(index, &value)) || value.IsEmpty() || value.vt == VT_NULL
            || FAILED(ChangeVariantType(&value, &value, 0, VT_R8)))
            continue;
        // The first usable value replaces the zeros instead of being compared with them. For 5,
        // null and 3 the result is 3 to 5; without isFirst the smallest would be 0.
        smallest = isFirst ? value.dblVal : std::min(smallest, value.dblVal);
        largest = isFirst ? value.dblVal : std::max(largest, value.dblVal);
        isFirst = false;
    }
    return S_OK;
}

// If a step fails, the workspace counts as not in memory, and the caller goes on with SQL.
bool isInMemory(IWorkspace* workspace) {
    ComPtr<IWorkspaceFactory> factory;
    ComPtr<IUID> identifier;
    GUID clsid{};
    return workspace && SUCCEEDED(workspace->get_WorkspaceFactory(&factory)) && factory && SUCCEEDED(factory->get_ClassID(&identifier))
           && identifier && SUCCEEDED(identifier->GetGuid(&clsid, 0)) && clsid == CLSID_InMemoryWorkspaceFactory;
}

struct TableSource {
    ComPtr<IWorkspace> workspace;
    BString name;

    // Reports no failure: the workspace stays null or the name empty, which the user of this type
    // has to check.
    explicit TableSource(ITable* table) {
        const auto dataset = query<IDataset>(table);
        if (!dataset) return;
        dataset->get_Workspace(&workspace);
        dataset->get_Name(&name);
    }
};

}

TransactionHelper::TransactionHelper(IWorkspace* workspace) : transactions(query<ITransactions>(workspace)) {}

// Two things prevent the abort: Commit has cleared the pointer, or the last Start failed. Without
// support for transactions the pointer is null from the beginning, and Start and Commit return
// S_OK without doing anything.
TransactionHelper::~TransactionHelper() {
    if (const auto support = query<ITransactions>(transactions); support && !isForeign) support->AbortTransaction();
}

HRESULT TransactionHelper::Start() {
    const auto support = query<ITransactions>(transactions);
    const HRESULT status = support ? support->StartTransaction() : S_OK;
    // Set for a failure of whatever cause, and cleared again if a later Start succeeds.
    isForeign = FAILED(status);
    return status;
}

HRESULT TransactionHelper::Commit() {
    const auto support = query<ITransactions>(transactions);
    // Cleared before the commit, so the destructor does not abort even if the commit fails. A
    // second Commit finds nothing and returns S_OK.
    transactions.reset();
    return support ? support->CommitTransaction() : S_OK;
}

namespace RasterUtil {

HRESULT BulkUpdateTable(ITable* table, IFIDSet* identifiers, const wchar_t* expression, ITrackCancel* tracker) {
    if (!query<IDataset>(table) || !expression || !*expression) return E_INVALIDARG;
    if (!identifiers) return S_FALSE;
    const TableSource source(table);
    BString identifierField;
    table->get_OIDFieldName(&identifierField);
    if (!source.workspace || source.name.IsEmpty() || identifierField.IsEmpty()) return E_FAIL;
    // With the identifiers 4 and 7, the finished statement reads like "UPDATE roads SET Level = 2
    // WHERE ID IN ( 4,7 )".
    return runBatches(source.workspace.get(),
                      String().Format(L"UPDATE %s SET %s WHERE %s IN ( ", static_cast<const wchar_t*>(source.name), expression,
                                      static_cast<const wchar_t*>(identifierField)),
                      identifiers, tracker);
}

HRESULT BulkDeleteRows(IFIDSet* identifiers, IWorkspace* workspace, const wchar_t* table, const wchar_t* identifierField,
                       const wchar_t* condition) {
    if (!identifiers || !workspace || !table || !identifierField || !isSqlName(table) || !isSqlName(identifierField)) return E_INVALIDARG;
    String filter(condition);
    // "A = 1 OR B = 2" becomes "( A = 1 OR B = 2 ) AND ID IN ( 4,7 )". AND binds more tightly than
    // OR, so without the brackets rows with A = 1 would be deleted even if they are not in the
    // set.
    if (!filter.IsEmpty()) filter = L" " + (needsBrackets(filter) ? L"( " + filter + L" )" : filter) + L" AND ";
    // Deletion starts at the beginning of the set, unlike BulkUpdateTable, which goes on from the
    // current position.
    identifiers->Reset();
    return runBatches(workspace, String().Format(L"DELETE FROM %s WHERE %s%s IN ( ", table, filter, identifierField), identifiers, nullptr);
}

HRESULT BeginTransaction(IWorkspace* workspace, int32_t autoCommitInterval) {
    if (!workspace || autoCommitInterval < 0) return E_INVALIDARG;
    const auto transactions = query<ITransactions>(workspace);
    const auto options = query<ITransactionOptions>(workspace);
    if (!transactions || !options) return S_OK;
    VARIANT_BOOL isOpen = VARIANT_FALSE;
    RETURN_IF_FAILED(transactions->get_InTransaction(&isOpen));
    // Transactions are not nested, and the commit interval of the open one stays as it is. S_OK
    // does not tell the caller whether a new transaction was started.
    if (isOpen) return S_OK;
    RETURN_IF_FAILED(options->put_AutoCommitInterval(autoCommitInterval));
    RETURN_IF_FAILED(transactions->StartTransaction());
    return S_OK;
}

HRESULT CommitTransaction(IWorkspace* workspace) {
    if (!workspace) return E_INVALIDARG;
    if (const auto transactions = query<ITransactions>(workspace)) RETURN_IF_FAILED(transactions->CommitTransaction());
    return S_OK;
}

HRESULT ComputeFieldValue(ITable* table, norvSQLFunctionName function, const wchar_t* field, double& value, double& second) {
    if (!table || !field) return E_INVALIDARG;
    const TableSource source(table);
    if (isInMemory(source.workspace.get())) return fieldRange(table, field, value, second);
    const auto syntax = query<ISQLSyntax>(source.workspace);
    const auto tables = query<ITableWorkspace>(source.workspace);
    if (!syntax || !tables) return E_FAIL;
    // Checked after the branch for tables in memory, because only the SQL below contains the field
    // as text.
    if (!isSqlName(field)) return E_INVALIDARG;
    BString name;
    ComPtr<IQueryDefinition> definition;
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    RETURN_IF_FAILED(syntax->get_FunctionName(function, &name));
    RETURN_IF_FAILED(tables->CreateQueryDefinition(&definition));
    definition->put_Tables(source.name);
    definition->put_SubFields(BString(field));
    // For MAX and the field Height of the table peaks: "Height = (SELECT MAX(Height) FROM peaks)".
    // The query returns rows with that value, and the first of them is read.
    definition->put_WhereClause(BString(String().Format(L"%s = (SELECT %s(%s) FROM %s)", field, static_cast<const wchar_t*>(name), field,
                                                        static_cast<const wchar_t*>(source.name))));
    RETURN_IF_FAILED(definition->Evaluate(&rows));
    RETURN_IF_FAILED(rows->NextRow(&row));
    // No row matches, for example in an empty table: the result is S_OK and value keeps what the
    // caller put in.
    if (!row) return S_OK;
    Variant fieldValue;
    RETURN_IF_FAILED(row->get_Value(0, &fieldValue));
    RETURN_IF_FAILED(ChangeVariantType(&fieldValue, &fieldValue, 0, VT_R8));
    value = fieldValue.dblVal;
    return S_OK;
}

}

}
