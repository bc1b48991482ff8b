// The kinds of sea animal.
#pragma once

#include <cstdint>

enum class e_animal_descriptor_type : int32_t
{
    shark = 0, // a megalodon above scale 10
    whale = 1,
    kraken = 4
};

constexpr bool is_animal_kind(int32_t kind)
{
    using enum e_animal_descriptor_type;
    const auto type = static_cast<e_animal_descriptor_type>(kind);
    return type == shark || type == whale || type == kraken;
}
