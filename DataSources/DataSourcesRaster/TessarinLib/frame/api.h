// Marks what the library exports; everything else is hidden. Exports without callers in this project are for programs outside it.
#pragma once

#define TESSARIN_API __attribute__((visibility("default")))
