#pragma once

#include "tavrin/futures/Future.h"
#include "tavrin/futures/Promise.h"
