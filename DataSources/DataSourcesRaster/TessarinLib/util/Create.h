#pragma once
#include "platform.h"  // has createObject
