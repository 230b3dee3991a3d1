// Kinds of workspaces, identified by the extension of the file or folder. Extensions and their factories are defined only here.
#pragma once
#include <span>
#include "objects/workspace/codes.h"
#include "objects/workspace/factories.h"

inline namespace tessarin {

namespace workspaces {

struct WorkspaceKind {  // the factory that opens such workspaces, and the end of their paths
    GUID factory;
    const wchar_t* progId;
    const wchar_t* extension;  // empty: a folder, or memory
    norvWorkspaceType type;
    bool splitsPaths = false;  // "x.jov/raster/band" identifies a raster and its band
};
std::span<const WorkspaceKind> kinds();
const WorkspaceKind* findKind(const GUID& factory);  // null if no kind has this factory
const WorkspaceKind* findKindOfPath(const wchar_t* path);  // by its extension, case-insensitive; null for folders of files
const WorkspaceKind* findKind(const wchar_t* progId);  // with or without ".1"; also accepts a class identifier

}

}
