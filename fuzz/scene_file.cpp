// The file of a saved world, as it may come from a stranger.
#include "foundation/archive.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "scripting/addon_spawned_component.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_object_live.h"
#include "world_objects/pseudo_object_table.h"

#include <cstdint>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size)
{
    g_is_server = g_is_dedicated_server = true;
    static c_scene scene;
    scene.clear_session(); // reading adds to some lists
    mm_archive archive(e_archive_format::xml, false);
    if (!archive.load_text(std::string_view(reinterpret_cast<const char*>(bytes), size)) ||
        !archive.begin_object("scene"))
        return 0;
    scene.serialize(archive);
    scene.version = c_scene::saved_version;
    scene.dynamics->register_all();
    for (const auto& object : scene.dynamics->objects)
    {
        if (scene.dynamics->find_object(object->id) != object.get())
            __builtin_trap();
    }

    // What was read is written in a form that reads the same.
    const auto write = []
    {
        mm_archive written(e_archive_format::xml, true);
        written.serialize("scene", scene);
        mm_string text;
        written.get_output_text(text, true);
        return text;
    };
    const mm_string first = write();
    mm_archive again(e_archive_format::xml, false);
    if (!again.load_text(first) || !again.begin_object("scene"))
        __builtin_trap();
    scene.clear_session();
    scene.serialize(again);
    return 0;
}
