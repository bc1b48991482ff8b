// Reads arbitrary bytes into a record with every stream type, and checks that the result round-trips.
#include "foundation/io/archive.h"
#include "foundation/math/geometry.h"
#include "require.h"

enum class e_mode : uint8_t;

struct c_entry
{
    mm_string name;
    mm_buffer bytes;
    mm_ring_queue<c_entry> entries;

    void serialize(mm_byte_stream& stream) { stream.serialize(name, bytes, entries); }
};

struct c_message
{
    bool flag = false;
    e_mode mode = {};
    uint16_t id = 0;
    double distance = 0;
    mm_aabb box;
    mm_mat3 rotation;
    mm_ring_queue<uint64_t> players;
    mm_ring_queue<c_entry> entries;
    mm_array<mm_string> names;

    void serialize(mm_byte_stream& stream)
    {
        stream.serialize(flag, mode, id, distance, box, rotation, players, entries, names);
    }
};

static mm_buffer read_and_write(mm_buffer& bytes, bool must_be_whole)
{
    c_message message;
    mm_byte_stream reader(bytes, false);
    reader.serialize(message);
    require(reader.bytes_used() + reader.bytes_left == bytes.size);
    require(!must_be_whole || (!reader.has_failed() && reader.bytes_left == 0));

    mm_archive writer(e_archive_format::binary, true);
    writer.get_stream()->serialize(message);
    require(!writer.get_stream()->has_failed());
    mm_buffer written;
    writer.get_output_buffer(written);
    return written;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    mm_buffer input(data, static_cast<uint32_t>(size));
    mm_buffer written = read_and_write(input, false);
    require(read_and_write(written, true) == written);
    return 0;
}
