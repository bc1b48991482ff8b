// Arena for component definitions and their lists, strings, meshes and shapes.
//
// Each file yields eight records with many short lists, and all are freed together, so they are allocated from a few
// large blocks. Data that variants or definitions have in common is stored once.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <span>

#include "vehicle/framework/definition/component_definition.h"

class mm_file_system;

class c_definition_store
{
public:
    c_definition_store();
    ~c_definition_store();

    // Allocates a list of value-initialized items.
    template <class item> std::span<item> add(size_t count)
    {
        item* const items = static_cast<item*>(allocate(count * sizeof(item), alignof(item)));
        std::uninitialized_value_construct_n(items, count);
        if constexpr (!std::is_trivially_destructible_v<item>)
            if (count != 0)
                destructors.push_back([items, count] { std::destroy_n(items, count); });
        return {items, count};
    }
    // Repoints a list to a shallow copy of its items and returns the copy. Strings in the items still belong to the
    // original and must not be changed.
    template <class item> std::span<item> replace_by_copy(std::span<const item>& list)
    {
        static_assert(mm_is_relocatable<item>);
        if (list.empty())
            return {};
        const std::span<item> copy = {static_cast<item*>(keep_bytes(std::as_bytes(list), alignof(item))), list.size()};
        list = copy;
        return copy;
    }
    // Returns a null-terminated copy.
    std::string_view keep_text(std::string_view text);

    // Loads the mesh on first use. A missing file gives an empty mesh.
    const c_component_mesh* get_mesh(mm_file_system& files, const mm_string& path);
    std::vector<const c_component_mesh*> get_meshes() const;

    // Returns null for an invalid block type.
    btConvexShape* get_block_shape(uint32_t block_type, uint8_t mirror_bits);
    btConvexShape* add_box_shape(const mm_vec3& half_extents);

private:
    static constexpr uint32_t block_type_count = 10;

    void* allocate(size_t size, size_t alignment);
    void* keep_bytes(std::span<const std::byte> bytes, size_t alignment);

    std::vector<std::unique_ptr<std::byte[]>> blocks;
    std::span<std::byte> unused;                    // remainder of the last block
    std::vector<std::function<void()>> destructors; // for lists of non-trivial items
    std::map<mm_string, c_component_mesh> meshes;   // by path
    std::unique_ptr<btConvexShape> block_shapes[block_type_count][mirror_variant_count];
    std::vector<std::unique_ptr<btConvexShape>> box_shapes;
};
