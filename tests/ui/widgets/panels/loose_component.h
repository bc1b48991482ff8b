// A microcontroller component that belongs to no design, for filling a property panel.
#pragma once

#include <cstdint>

template <class component> struct loose_component final : component
{
    uint32_t get_type() const override { return 0; }
};
