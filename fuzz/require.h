// An assertion for fuzz targets that is also active in release builds.
#pragma once

#include <cstdlib>

inline void require(bool holds)
{
    if (!holds)
        std::abort();
}
