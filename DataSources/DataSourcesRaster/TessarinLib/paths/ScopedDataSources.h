// Data-source state that lasts as long as its object.
#pragma once
#include <memory>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API bool CanMemoize(IUnknown* object);  // unless its key property "Memoization" is 0

class TESSARIN_API ScopedDataSourceMemoization {  // opened datasets are remembered for the thread
public:
    ScopedDataSourceMemoization();
    ~ScopedDataSourceMemoization();
    ScopedDataSourceMemoization(const ScopedDataSourceMemoization&) = delete;
    ScopedDataSourceMemoization& operator=(const ScopedDataSourceMemoization&) = delete;
private:
    bool installed = false;
};

// The current folder of the whole process.
class TESSARIN_API ScopedWorkingDirectory {
public:
    explicit ScopedWorkingDirectory(const wchar_t* folder);
    ~ScopedWorkingDirectory();
    ScopedWorkingDirectory(const ScopedWorkingDirectory&) = delete;
    ScopedWorkingDirectory& operator=(const ScopedWorkingDirectory&) = delete;
private:
    String previous;
};

class TESSARIN_API ImageViewInstaller {  // the mosaic function shows what the view has selected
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

class TESSARIN_API ScratchFileHelper {  // its owner sets the path; the file or folder goes with the object
public:
    ScratchFileHelper() = default;
    ~ScratchFileHelper();
    ScratchFileHelper(const ScratchFileHelper&) = delete;
    ScratchFileHelper& operator=(const ScratchFileHelper&) = delete;
    void Clear();
    FileSystemPath path;
};

// Makes full rasters. With imageSpace the dataset stands in the coordinates of its image, if it has any, until this object goes.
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
