// What nearly every test needs, compiled once.
#pragma once

#include "foundation/precompiled.h"

#include <gtest/gtest.h>
