// Changing many rows at once, and transactions by scope.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

class TESSARIN_API TransactionHelper {  // aborts what was not committed
public:
    explicit TransactionHelper(IWorkspace* workspace);
    TransactionHelper(const TransactionHelper&) = default;
    TransactionHelper& operator=(const TransactionHelper&) = default;
    virtual ~TransactionHelper();
    HRESULT Start();
    HRESULT Commit();
private:
    ComPtr<IUnknown> transactions;
    bool isForeign = false;  // another's transaction was open already: not ours to abort
};

namespace RasterUtil {

// expression: what stands behind SET, as SQL: "Level = 2, Name = 'north'". It runs as it is: never build it of texts that others give.
// Reads the set from where it stands to its end. Reset it before each further call, or nothing changes.
TESSARIN_API HRESULT BulkUpdateTable(ITable* table, IFIDSet* identifiers, const wchar_t* expression, ITrackCancel* tracker);
// condition: SQL that a row must meet, too; may be null.
TESSARIN_API HRESULT BulkDeleteRows(IFIDSet* identifiers, IWorkspace* workspace, const wchar_t* table, const wchar_t* identifierField,
                                    const wchar_t* condition);
// S_OK also where one is open already, and where the workspace has none.
TESSARIN_API HRESULT BeginTransaction(IWorkspace* workspace, int32_t autoCommitInterval);
TESSARIN_API HRESULT CommitTransaction(IWorkspace* workspace);
// The function's result, where a row has this value; else `value` stays as it was. Of a table in memory the smallest and the largest value,
// whatever the function; others leave `second` as it was.
TESSARIN_API HRESULT ComputeFieldValue(ITable* table, norvSQLFunctionName function, const wchar_t* field, double& value, double& second);

}

}
