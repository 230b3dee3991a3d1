// Marks what the library exports to programs outside this project; all else is hidden. Exports without callers here are for them.
#pragma once

#define TESSARIN_API __attribute__((visibility("default")))
