// Reads an untrusted addon playlist, writes it again and places it in a world.
#include "foundation/io/archive.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "require.h"
#include "scene/scene.h"
#include "scripting/addons/addon.h"
#include "scripting/addons/addon_spawner.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static bool read(const mm_string& text, c_addon& addon)
{
    mm_archive archive(e_archive_format::xml, false);
    if (!archive.load_text(text))
        return false;
    archive.serialize("playlist", addon);
    return true;
}

static mm_string write(c_addon& addon)
{
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("playlist", addon);
    mm_string text;
    archive.get_output_text(text, false);
    return text;
}

static void place(c_addon& addon)
{
    static c_scene scene; // creating one per input would dominate the run time
    static mm_file_system files;
    scene.cargo.clear();
    scene.dynamics = std::make_unique<c_pseudo_object_table>();
    scene.vehicles = std::make_unique<c_vehicle_record_list>();
    scene.tiles = std::make_unique<c_tile_streaming_manager>();
    addon.file_store = mm_file_root::rom; // as after loading; the folder has no vehicle files
    addon.folder_path = "data/missions";
    for (c_addon_location& location : addon.locations)
        location.env_mod_spawn_num %= 4;
    c_addon_spawner(scene, files, addon, 0).spawn_environments();

    for (const auto& object : scene.dynamics->objects)
        require(std::isfinite(vec3d_length(object->get_world_bounds().max)));
    for (const c_tile_streaming_manager::addon_node& node : scene.tiles->addon_nodes)
    {
        for (const uint32_t link : node.links)
            require(link < scene.tiles->addon_nodes.size());
    }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size)
{
    g_is_server = g_is_dedicated_server = get_content_pack_flags().arid_content_enabled = true;
    c_addon addon, again;
    if (!read(std::string_view(reinterpret_cast<const char*>(bytes), size), addon))
        return 0;
    require(read(write(addon), again) && again.locations.size() == addon.locations.size());
    place(addon);
    return 0;
}
