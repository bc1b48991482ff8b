// The memory of component definitions: their records, lists, texts, meshes and shapes.
//
// There are eight records for each file, with many short lists, and none of it goes before the rest. So it lies in a
// few large blocks, and what variants or definitions have in common is there once.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <span>

#include "vehicle/framework/definition/component_definition.h"

class mm_file_system;
class mm_page_block;

class c_definition_store
{
public:
    c_definition_store();
    ~c_definition_store();

    /// A list of new items.
    template <class item> std::span<item> add(size_t count)
    {
        item* const items = static_cast<item*>(allocate(count * sizeof(item), alignof(item)));
        std::uninitialized_value_construct_n(items, count);
        if constexpr (!std::is_trivially_destructible_v<item>)
            if (count != 0)
                destructors.push_back([items, count] { std::destroy_n(items, count); });
        return {items, count};
    }
    /// Points a list of the store to a copy of its items, and returns these. Their numbers may be changed, their texts
    /// not: those are still the original's.
    template <class item> std::span<item> replace_by_copy(std::span<const item>& list)
    {
        static_assert(mm_is_relocatable<item>);
        if (list.empty())
            return {};
        const std::span<item> copy = {static_cast<item*>(keep_bytes(std::as_bytes(list), alignof(item))), list.size()};
        list = copy;
        return copy;
    }
    /// A copy that ends in a zero byte.
    std::string_view keep_text(std::string_view text);

    /// Read at the first call for its path; empty when there is no such file.
    const c_component_mesh* get_mesh(mm_file_system& files, const mm_string& path);
    std::vector<const c_component_mesh*> get_meshes() const;

    /// Null for what isn't a type of block.
    btConvexShape* get_block_shape(uint32_t block_type, uint8_t mirror_bits);
    btConvexShape* add_box_shape(const mm_vec3& half_extents);

private:
    static constexpr uint32_t block_type_count = 10;

    void* allocate(size_t size, size_t alignment);
    void* keep_bytes(std::span<const std::byte> bytes, size_t alignment);

    std::vector<std::unique_ptr<mm_page_block>> blocks;
    std::span<std::byte> unused;                    // of the last block
    std::vector<std::function<void()>> destructors; // of the lists whose items own something
    std::map<mm_string, c_component_mesh> meshes;   // by path
    std::unique_ptr<btConvexShape> block_shapes[block_type_count][mirror_variant_count];
    std::vector<std::unique_ptr<btConvexShape>> box_shapes;
};
