// Who may touch the handles of a GdalFile. For its own source files.
#pragma once
#include <optional>
#include "Modules/raster/gdal/GdalFile.h"
#include "Modules/raster/gdal/GdalGuards.h"

inline namespace tessarin {

// The only one at work: readers are gone, others wait. Goes with the scope.
class GdalFile::Exclusive {
public:
    explicit Exclusive(GdalFile& file) : file(file) {
        std::unique_lock guard(file.mutex);
        ++file.waiting;
        file.changed.wait(guard, [&] { return !file.exclusive && file.reading == 0; });
        --file.waiting;
        guarded.emplace(file.diskName, file.store);  // may throw, and nobody would take back what follows
        file.exclusive = true;
    }
    ~Exclusive() {
        {
            std::lock_guard guard(file.mutex);
            file.exclusive = false;
        }
        file.changed.notify_all();
    }
    Exclusive(const Exclusive&) = delete;
    Exclusive& operator=(const Exclusive&) = delete;
private:
    GdalFile& file;
    std::optional<GuardedFile> guarded;
};

// A handle to read with: one of the pool, or the one for update, alone.
class GdalFile::Shared {
public:
    explicit Shared(GdalFile& file);
    ~Shared();
    Shared(const Shared&) = delete;
    Shared& operator=(const Shared&) = delete;
    GDALDataset* dataset = nullptr;  // null: the file does not open any more
    bool isWriter = false;
private:
    GdalFile& file;
    std::optional<GuardedFile> guarded;
};

}
