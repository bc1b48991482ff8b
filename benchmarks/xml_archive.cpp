// Compares saving and loading 5 MB of records through the XML archive against rapidxml parsing and printing the text.
#include "foundation/io/archive.h"
#include "foundation/io/xml_library.h"
#include "foundation/math/random.h"
#include "ratio.h"

#include <string>

namespace
{

struct c_component
{
    uint32_t definition = 0;
    mm_string name;
    mm_vec3i cell;
    mm_color8 color = {255, 255, 255, 255};
    float charge = 0;
    bool is_on = false;

    void serialize(mm_archive& archive)
    {
        archive.serialize("d", definition);
        archive.serialize("name", name);
        archive.serialize("pos", cell);
        archive.serialize("color", color, {255, 255, 255, 255});
        archive.serialize("charge", charge);
        archive.serialize("on", is_on);
    }
};

struct c_body
{
    uint32_t id = 0;
    mm_mat4d transform;
    mm_ring_queue<c_component> components;

    void serialize(mm_archive& archive)
    {
        archive.serialize("id", id);
        archive.serialize("transform", transform);
        archive.serialize_list("components", "c", components);
    }
};

struct c_save
{
    mm_ring_queue<c_body> bodies;

    void serialize(mm_archive& archive) { archive.serialize_list("bodies", "body", bodies); }
};

c_save make_save()
{
    c_save save;
    for (uint32_t i = 0; i < 400; ++i)
    {
        c_body& body = save.bodies.emplace_back();
        body.id = i;
        mat4d_set_rotation_euler(body.transform, i, i * 2, i * 3);
        mat4d_get_translation(body.transform) = {mm_rand() * 1.7, 12.5, mm_rand() * -2.3};
        for (uint32_t j = 0; j < 110; ++j)
        {
            c_component& component = body.components.emplace_back();
            component.definition = mm_rand() % 500;
            component.name = mm_string::from_int(j, "component %d");
            component.cell = {mm_rand() % 30, mm_rand() % 10, mm_rand() % 60};
            component.color.r = static_cast<uint8_t>(mm_rand());
            component.charge = static_cast<float>(mm_rand()) / 32767;
            component.is_on = mm_rand() % 2;
        }
    }
    return save;
}

mm_string write(c_save& save)
{
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("save", save);
    mm_string text;
    archive.get_output_text(text, true);
    return text;
}

} // namespace

int main()
{
    c_save save = make_save();
    const mm_string text = write(save);
    std::printf("%.1f MB\n", text.length() / 1e6);

    ratio_report report;
    report.compare(
        "write and read", ratio_report::no_limit,
        [&]
        {
            mm_archive archive(e_archive_format::xml, false);
            c_save read;
            if (!archive.load_text(write(save)))
                std::abort();
            archive.serialize("save", read);
            keep(read);
        },
        [&]
        {
            std::string source = text.c_str();
            rapidxml::xml_document<> document;
            document.parse<0>(source.data());
            std::string printed;
            rapidxml::print(std::back_inserter(printed), document);
            keep(printed);
        });
    return report.exit_code();
}
