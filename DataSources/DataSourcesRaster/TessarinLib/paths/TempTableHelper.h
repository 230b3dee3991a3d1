#pragma once
#include <memory>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// During the lifetime of this object, a crawler over a text table uses a temporary copy in a geodatabase.
class TESSARIN_API TempTableHelper {
public:
    explicit TempTableHelper(ITableCrawler* crawler);
    virtual ~TempTableHelper();
    TempTableHelper(const TempTableHelper&) = delete;
    TempTableHelper& operator=(const TempTableHelper&) = delete;
    void Reset();
private:
    void convert();
    std::shared_ptr<void> geodatabase;  // contains the copy; deleted by its last user
    ComPtr<ITable> source;
    ComPtr<ITableCrawler> crawler;
};

}

}
