// An immutable buffer that its copies share. Copying a design of megabytes for each player would delay the tick.
#pragma once

#include <memory>

#include "foundation/io/byte_stream.h"

class mm_shared_buffer
{
public:
    mm_shared_buffer() = default;
    mm_shared_buffer(mm_buffer bytes) : content(std::make_shared<const mm_buffer>(std::move(bytes))) {}

    const mm_buffer& get() const { return *content; }
    bool empty() const { return content->empty(); }
    uint32_t size() const { return content->size; }
    void free() { *this = {}; }
    bool operator==(const mm_shared_buffer& other) const
    {
        return content == other.content || *content == *other.content;
    }

    void serialize_stream(mm_byte_stream& stream)
    {
        if (stream.writing)
            return stream.serialize_buffer(const_cast<mm_buffer&>(*content)); // writing only reads it
        mm_buffer received;
        stream.serialize_buffer(received);
        *this = std::move(received);
    }

private:
    static std::shared_ptr<const mm_buffer> get_none()
    {
        static const auto none = std::make_shared<const mm_buffer>();
        return none;
    }

    std::shared_ptr<const mm_buffer> content = get_none(); // never null
};
