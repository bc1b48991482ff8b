// Reads an untrusted saved world.
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/weather/scene_weather.h"
#include "foundation/io/archive.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/addons/addon_spawned_component.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_data.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/framework/definition/definition_library.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <cstdint>

// Replaces scene members that loading appends to. Creating a scene per input would dominate the run time.
template <class... member> static void renew(std::unique_ptr<member>&... members)
{
    ((members = std::make_unique<member>()), ...);
}

static c_scene& get_empty_scene()
{
    static c_scene scene;
    renew(scene.vehicles, scene.weather, scene.dynamics, scene.tiles, scene.env_data, scene.mineral_manager,
          scene.missions_global, scene.scripts, scene.tech_tree, scene.game_data);
    return scene;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size)
{
    g_is_server = g_is_dedicated_server = true;
    c_scene& scene = get_empty_scene();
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

    // The loaded scene must round-trip unchanged.
    const auto write = [&]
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
    get_empty_scene().serialize(again);
    if (write() != first)
        __builtin_trap();
    return 0;
}
