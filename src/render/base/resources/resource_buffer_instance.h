// What differs between the many copies of a mesh that one call draws: a block of 64 bytes for each.
#pragma once

#include "foundation/string.h"
#include "render/base/resources/resource.h"

class mm_resource_buffer_instance final : public mm_resource
{
public:
    static constexpr uint32_t element_size = 64; // bytes

    explicit mm_resource_buffer_instance(uint32_t element_count);

    void create(mm_file_system& files) override;
    void release() override;

    // False when the bytes reach beyond the buffer's end.
    [[nodiscard]] bool update_range(uint32_t offset, const mm_buffer& bytes);

    mm_buffer data; // also what the graphics card has
    uint32_t gl_buffer = 0;
};
