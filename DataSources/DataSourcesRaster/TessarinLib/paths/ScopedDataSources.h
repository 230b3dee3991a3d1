// Data-source state that lasts as long as its object.
#pragma once
#include <memory>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API bool CanMemoize(IUnknown* object);  // false if the object's key property "Memoization" is 0

class TESSARIN_API ScopedDataSourceMemoization {  // caches opened datasets for the thread
public:
    ScopedDataSourceMemoization();
    ~ScopedDataSourceMemoization();
    ScopedDataSourceMemoization(const ScopedDataSourceMemoization&) = delete;
    ScopedDataSourceMemoization& operator=(const ScopedDataSourceMemoization&) = delete;
private:
    bool installed = false;
};

// Changes the current folder of the whole process.
class TESSARIN_API ScopedWorkingDirectory {
public:
    explicit ScopedWorkingDirectory(const wchar_t* folder);
    ~ScopedWorkingDirectory();
    ScopedWorkingDirectory(const ScopedWorkingDirectory&) = delete;
    ScopedWorkingDirectory& operator=(const ScopedWorkingDirectory&) = delete;
private:
    String previous;
};

class TESSARIN_API ImageViewInstaller {  // the mosaic function shows the view's selection
public:
    ImageViewInstaller(IBasicImageView* view, IMosaicFunction* mosaic);
    ~ImageViewInstaller();
    ImageViewInstaller(const ImageViewInstaller&) = delete;
    ImageViewInstaller& operator=(const ImageViewInstaller&) = delete;
private:
    struct Rule;
    ComPtr<IMosaicFunction> mosaic;
    ComPtr<IBasicImageView> view;
    std::unique_ptr<Rule> saved;
};

class TESSARIN_API ScratchFileHelper {  // the owner sets the path; the file or folder is deleted with the object
public:
    ScratchFileHelper() = default;
    ~ScratchFileHelper();
    ScratchFileHelper(const ScratchFileHelper&) = delete;
    ScratchFileHelper& operator=(const ScratchFileHelper&) = delete;
    void Clear();
    FileSystemPath path;
};

// Creates full rasters. With imageSpace, the dataset is in image space, if it has one, until this object is destroyed.
class TESSARIN_API CreateRasterHelper {
public:
    CreateRasterHelper() = default;
    ~CreateRasterHelper();
    CreateRasterHelper(const CreateRasterHelper&) = delete;
    CreateRasterHelper& operator=(const CreateRasterHelper&) = delete;
    HRESULT CreateRaster(IRasterDataset* dataset, bool imageSpace, IRaster** raster);
private:
    ComPtr<IUnknown> imageCoordinates;
};

}

}
