// Marks what the library exports; everything else stays hidden.
#pragma once

#define TESSARIN_API __attribute__((visibility("default")))
