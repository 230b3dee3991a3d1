// The program's own header, which happens to be named like one of the library's.
#pragma once
#define PROGRAM_API
