// Reads arbitrary text as XML into a record with every archive type, and checks that the result round-trips.
#include "foundation/io/archive.h"
#include "foundation/math/geometry.h"
#include "require.h"

struct c_part
{
    mm_string name;
    mm_vec3d position;
    mm_quat rotation;
    mm_ring_queue<c_part> parts;

    void serialize(mm_archive& archive)
    {
        archive.serialize("name", name);
        archive.serialize("position", position);
        archive.get_xml_document()->serialize_rotation(archive.node(), rotation, {});
        archive.serialize_list("parts", "part", parts);
    }
};

struct c_document
{
    bool flag;
    uint8_t byte;
    uint16_t word;
    uint32_t id;
    uint64_t player;
    int32_t offset;
    int64_t time;
    float weight;
    double distance;
    mm_color8 color;
    mm_mat4d transform;
    mm_aabb box;
    c_part part;
    std::vector<uint32_t> ids;

    void serialize(mm_archive& archive)
    {
        archive.serialize("flag", flag, true);
        archive.serialize("byte", byte);
        archive.serialize("word", word);
        archive.serialize("id", id, 7);
        archive.serialize("player", player);
        archive.serialize("offset", offset);
        archive.serialize("time", time);
        archive.serialize("weight", weight, 1);
        archive.serialize("distance", distance);
        archive.serialize("color", color);
        archive.serialize("transform", transform);
        archive.serialize("box", box);
        archive.serialize("part", part);
        archive.serialize_list("ids", "id", ids);
    }
};

static mm_string read_and_write(const mm_string& text, bool must_parse)
{
    mm_archive reader(e_archive_format::xml, false);
    const bool parsed = reader.load_text(text);
    require(parsed || !must_parse);
    c_document document = {};
    reader.serialize("document", document);

    mm_archive writer(e_archive_format::xml, true);
    writer.serialize("document", document);
    mm_string written;
    writer.get_output_text(written, false);
    return written;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const mm_string first = read_and_write(std::string_view(reinterpret_cast<const char*>(data), size), false);
    // The first output may still contain a number that rounds to its default at six decimals.
    const mm_string second = read_and_write(first, true);
    require(read_and_write(second, true) == second);
    return 0;
}
