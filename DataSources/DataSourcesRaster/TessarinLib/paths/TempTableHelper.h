#pragma once
#include <memory>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// As long as this lives, a crawler over a text table works on a temporary copy in a geodatabase.
class TESSARIN_API TempTableHelper {
public:
    explicit TempTableHelper(ITableCrawler* crawler);
    virtual ~TempTableHelper();
    TempTableHelper(const TempTableHelper&) = delete;
    TempTableHelper& operator=(const TempTableHelper&) = delete;
    void Reset();
private:
    void convert();
    std::shared_ptr<void> geodatabase;  // of the copy; the last user deletes it
    ComPtr<ITable> source;
    ComPtr<ITableCrawler> crawler;
};

}

}
