// A crawler over a text table works on a temporary geodatabase copy of it.
#pragma once
#include "frame/api.h"
#include "platform.h"

namespace RasterUtil {

class TESSARIN_API TempTableHelper {
public:
    explicit TempTableHelper(ITableCrawler* crawler);
    virtual ~TempTableHelper();
    TempTableHelper(const TempTableHelper&) = delete;
    TempTableHelper& operator=(const TempTableHelper&) = delete;
    void Reset();
private:
    ComPtr<IWorkspace> workspace;
    ComPtr<ITable> source;
    ComPtr<ITableCrawler> crawler;
    String sourceKey;
};

}
