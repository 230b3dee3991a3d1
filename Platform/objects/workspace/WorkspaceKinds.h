#pragma once
#include "objects/workspace/codes.h"
#include "objects/workspace/factories.h"

inline namespace tessarin {

namespace workspaces {

struct WorkspaceKind {
    GUID factory;
    const wchar_t* progId;
    const wchar_t* extension;  // empty: a folder, or memory
    norvWorkspaceType type;
};
const WorkspaceKind* findKind(const GUID& factory);  // null when it is none of ours
const WorkspaceKind* findKind(const wchar_t* progId);  // also a class identifier, with and without ".1"

}

}
