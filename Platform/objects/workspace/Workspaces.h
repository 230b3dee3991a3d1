#pragma once
#include "objects/table/Database.h"
#include "objects/table/table.h"
#include "objects/workspace/FolderPath.h"
#include "objects/workspace/dataset.h"
#include "objects/workspace/factories.h"
#include "objects/workspace/names.h"
#include "objects/workspace/workspace.h"

inline namespace tessarin {

namespace workspaces {

// The common base of all workspaces.
class Workspace : public Implements<IWorkspace, IDataset> {
public:
    Workspace(const FolderPath& location, const GUID& factory) : location(location), factory(factory) {}
    const FolderPath location;  // its path has no separator at its end
    const GUID factory;

    HRESULT get_PathName(BSTR* name) override;
    HRESULT get_Type(norvWorkspaceType* type) override;
    HRESULT get_WorkspaceFactory(IWorkspaceFactory** result) override;
    HRESULT get_DatasetNames(norvDatasetType type, IEnumDatasetName** names) override;
    HRESULT ExecuteSQL(BSTR) override { return E_NOTIMPL; }

    HRESULT get_Name(BSTR* name) override;
    HRESULT get_FullName(IName** name) override;
    HRESULT get_BrowseName(BSTR* name) override;
    HRESULT put_BrowseName(BSTR name) override { browseName = name; return S_OK; }
    HRESULT get_Type(norvDatasetType* type) override;
    HRESULT get_Category(BSTR* category) override;
    HRESULT get_Subsets(IEnumDataset** subsets) override;
    HRESULT get_Workspace(IWorkspace** workspace) override;
    HRESULT get_PropertySet(IPropertySet** properties) override;
    HRESULT CanCopy(VARIANT_BOOL* can) override;
    HRESULT Copy(BSTR name, IWorkspace* workspace, IDataset** copy) override;
    HRESULT CanDelete(VARIANT_BOOL* can) override;
    HRESULT Delete() override { return E_NOTIMPL; }
    HRESULT CanRename(VARIANT_BOOL* can) override;
    HRESULT Rename(BSTR) override { return E_NOTIMPL; }

private:
    String browseName;
};

// Workspaces with tables.
class TableWorkspace : public Implements<Workspace, ITableWorkspace, ISQLSyntax> {
public:
    TableWorkspace(const FolderPath& folder, const GUID& factory, std::shared_ptr<tables::Database> database)
        : Implements(folder, factory), database(std::move(database)) {}
    const std::shared_ptr<tables::Database> database;

    HRESULT OpenTable(BSTR name, ITable** table) override;
    HRESULT CreateTable(BSTR name, IFields* fields, IUID* rowClass, IUID* extensionClass, BSTR keyword, ITable** table) override;
    HRESULT CreateQueryDefinition(IQueryDefinition** query) override;

    HRESULT ParseTableName(BSTR fullName, BSTR* database, BSTR* owner, BSTR* table) override;
    HRESULT ParseColumnName(BSTR fullName, BSTR* database, BSTR* owner, BSTR* table, BSTR* column) override;
    HRESULT QualifyTableName(BSTR database, BSTR owner, BSTR table, BSTR* text) override;
    HRESULT QualifyColumnName(BSTR table, BSTR column, BSTR* text) override;
    HRESULT get_FunctionName(norvSQLFunctionName function, BSTR* name) override;
    HRESULT get_Literal(VARIANT value, int32_t kind, BSTR* text) override;

protected:
    HRESULT deleteTable(IDataset* dataset);  // S_FALSE if it is not a table of this workspace
};

// A workspace with tables and transactions.
class TransactionalWorkspace : public Implements<TableWorkspace, ITransactions, ITransactionOptions> {
public:
    using Implements::Implements;
    HRESULT get_InTransaction(VARIANT_BOOL* open) override;
    HRESULT StartTransaction() override { return database->startTransaction(); }
    HRESULT CommitTransaction() override { return database->commitTransaction(); }
    HRESULT AbortTransaction() override { return database->abortTransaction(); }
    HRESULT put_AutoCommitInterval(int32_t edits) override { return edits < 0 ? E_INVALIDARG : S_OK; }
};

// Creates a query whose rows have their fields in the order of put_SubFields.
ComPtr<IQueryDefinition> makeQueryDefinition(ITableWorkspace* workspace);

ComPtr<IWorkspaceName> makeWorkspaceName(const FolderPath& folder, const GUID& factory);  // a new one on every call
String locationOf(IDatasetName* name);  // the path or database of the name's workspace; empty if there is none
// The enumeration creates a name only when Next returns it.
ComPtr<IEnumDatasetName> makeRasterNames(std::vector<String> names, const FolderPath& folder, const GUID& factory);

// One function per kind; on failure, `workspace` is not set.
HRESULT openRasterFolder(const String& folder, IWorkspace** workspace);
HRESULT openTableFolder(const String& folder, const GUID& factory, IWorkspace** workspace);
HRESULT openGeodatabase(const String& path, const GUID& factory, bool make, IWorkspace** workspace);  // one object per open geodatabase
HRESULT openMemoryWorkspace(const GUID& factory, IWorkspace** workspace);

}

}
