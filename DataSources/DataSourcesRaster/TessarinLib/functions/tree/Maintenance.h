// Opening the datasets of function trees, even if they have moved; listing the objects in arguments; computing statistics in advance.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT Repair(FileSystemPath& path);  // replaces the path of moved data (IPathRepair); S_FALSE: no new path is known
// Opens a copy of the dataset name with the new path. S_FALSE: the new path is unknown, or `name` is not a dataset name.
TESSARIN_API HRESULT Repair(IUnknown* name, IUnknown** object);
TESSARIN_API HRESULT OpenDataset(IName* name, IUnknown** object);  // tries Repair if it cannot be opened
TESSARIN_API String GetFullPath(IDatasetName* name);

// The values that are objects, in order.
TESSARIN_API HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** objects);
TESSARIN_API HRESULT GetObjects(IPropertySet* properties, IArray** objects);
ComPtr<IArray> ObjectsIn(IUnknown* node);  // the objects in an argument set or property set; an array itself; null for other nodes

TESSARIN_API HRESULT PreComputeStatsHistogram(IUnknown* node, int16_t flag);  // by the topmost functions that support it; flag is ignored

}
