// Support for families of similar classes: one list per family yields the ids, names and factory.
//
//     #define SOUNDS(row) row(1, c_sound_bell) row(4, c_sound_horn)
//     enum class e_sound : uint32_t { SOUNDS(MM_CLASS_ID) };
//     #define SOUND_ROW(id, type) {id, #type, mm_create<c_sound, type>},
//     static constexpr mm_class_row<c_sound> sound_rows[] = {SOUNDS(SOUND_ROW)};
//     std::unique_ptr<c_sound> create_sound(uint32_t id) { return mm_create_by_id(sound_rows, id); }
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#define MM_CLASS_ID(id, type) type = id,

template <class base> struct mm_class_row
{
    uint32_t id;
    const char* name;
    std::unique_ptr<base> (*create)();
};

template <class base, class type> std::unique_ptr<base> mm_create()
{
    return std::unique_ptr<base>(new type()); // a unique_ptr for each type would double the compile time of a factory
}

// Returns the row with this id, or null. Works for any row type that has an `id`.
template <class row, size_t count> constexpr const row* mm_find_row(const row (&rows)[count], uint32_t id)
{
    if (id - 1 < count && static_cast<uint32_t>(rows[id - 1].id) == id) // most lists run from 1 up without a gap
        return &rows[id - 1];
    for (const row& candidate : rows)
    {
        if (static_cast<uint32_t>(candidate.id) == id)
            return &candidate;
    }
    return nullptr;
}

// Creates the class with this id. Returns null for an unknown id.
template <class row, size_t count> auto mm_create_by_id(const row (&rows)[count], uint32_t id)
{
    const row* found = mm_find_row(rows, id);
    return found ? found->create() : decltype(found->create())();
}
