// Where rasters and tables are kept, told by the extension of the file or folder. Extensions and their factories stand here alone.
#pragma once
#include <span>
#include "objects/workspace/codes.h"
#include "objects/workspace/factories.h"

inline namespace tessarin {

namespace workspaces {

struct WorkspaceKind {  // who opens such workspaces, and how their paths end
    GUID factory;
    const wchar_t* progId;
    const wchar_t* extension;  // empty: a folder, or memory
    norvWorkspaceType type;
    bool splitsPaths = false;  // "x.jov/raster/band": a path through it names a raster and its band
};
std::span<const WorkspaceKind> kinds();
const WorkspaceKind* findKind(const GUID& factory);  // null when it is none of ours
const WorkspaceKind* findKindOfPath(const wchar_t* path);  // by its extension, in any letter case; null for folders of files
const WorkspaceKind* findKind(const wchar_t* progId);  // also a class identifier, with and without ".1"

}

}
