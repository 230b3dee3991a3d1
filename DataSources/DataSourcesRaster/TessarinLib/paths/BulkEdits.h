// Bulk changes of rows, and scoped transactions.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

class TESSARIN_API TransactionHelper {  // aborts the transaction unless it was committed
public:
    explicit TransactionHelper(IWorkspace* workspace);
    TransactionHelper(const TransactionHelper&) = default;
    TransactionHelper& operator=(const TransactionHelper&) = default;
    virtual ~TransactionHelper();
    HRESULT Start();
    HRESULT Commit();
private:
    ComPtr<IUnknown> transactions;
    bool isForeign = false;  // another transaction was open already, which must not be aborted
};

namespace RasterUtil {

// expression: the SQL after SET: "Level = 2, Name = 'north'". It is executed unchanged: never build it from untrusted strings. The
// identifiers are read from the current position of the set to its end: reset the set before each further call, otherwise nothing changes.
TESSARIN_API HRESULT BulkUpdateTable(ITable* table, IFIDSet* identifiers, const wchar_t* expression, ITrackCancel* tracker);
// condition: an additional SQL condition for the rows; may be null.
TESSARIN_API HRESULT BulkDeleteRows(IFIDSet* identifiers, IWorkspace* workspace, const wchar_t* table, const wchar_t* identifierField,
                                    const wchar_t* condition);
// S_OK also if a transaction is already open, or if the workspace does not support transactions.
TESSARIN_API HRESULT BeginTransaction(IWorkspace* workspace, int32_t autoCommitInterval);
TESSARIN_API HRESULT CommitTransaction(IWorkspace* workspace);
// value: receives the function's result only if a row contains exactly this value: always the minimum or maximum, rarely an average. For a
// table in memory, value and second receive the smallest and the largest value, whatever the function; for others, `second` is unchanged.
TESSARIN_API HRESULT ComputeFieldValue(ITable* table, norvSQLFunctionName function, const wchar_t* field, double& value, double& second);

}

}
