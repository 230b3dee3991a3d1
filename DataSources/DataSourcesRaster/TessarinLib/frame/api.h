// Marks what the library exports to programs outside this project; everything else stays hidden. Without a caller here it is in use there.
#pragma once

#define TESSARIN_API __attribute__((visibility("default")))
