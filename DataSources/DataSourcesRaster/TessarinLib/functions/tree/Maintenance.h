// Opens the datasets of function trees, also after they have moved; lists the objects that arguments hold; computes statistics ahead.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT Repair(FileSystemPath& path);  // S_FALSE: it is unknown where it went
// Opens a copy of the dataset name at its new place. S_FALSE: it is unknown, or this is no dataset's name.
TESSARIN_API HRESULT Repair(IUnknown* name, IUnknown** object);
TESSARIN_API HRESULT OpenDataset(IName* name, IUnknown** object);  // repaired when it does not open
TESSARIN_API String GetFullPath(IDatasetName* name);

// The values that are objects, in order.
TESSARIN_API HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** objects);
TESSARIN_API HRESULT GetObjects(IPropertySet* properties, IArray** objects);
ComPtr<IArray> ObjectsIn(IUnknown* node);  // of argument sets and property sets; an array itself; null for anything else

TESSARIN_API HRESULT PreComputeStatsHistogram(IUnknown* node, int16_t flag);  // by the first functions that can; the flag changes nothing

}
