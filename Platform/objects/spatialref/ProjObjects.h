#pragma once
#include <proj.h>
#include <memory>

inline namespace tessarin {

// PROJ's objects belong to a context, and a context to one thread.
PJ_CONTEXT* projContext();  // the context of the calling thread; logs nothing

struct ProjDeleter {
    void operator()(PJ* object) const { proj_destroy(object); }
    void operator()(PJ_OBJ_LIST* list) const { proj_list_destroy(list); }
};
using ProjObject = std::unique_ptr<PJ, ProjDeleter>;
using ProjList = std::unique_ptr<PJ_OBJ_LIST, ProjDeleter>;

}
