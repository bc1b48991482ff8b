#include "tiles/definition/tile_definition.h"

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/light_objects.h"
#include "scene/objects/logic_objects.h"
#include "scene/objects/marker_objects.h"
#include "scene/objects/property_helpers.h"
#include "scene/objects/scenery_objects.h"
#include "scene/scene.h"

void c_scene_tile_definition::clear()
{
    clear_lists();
    pristine_state.free();
    static_cast<c_tile_data&>(*this) = {};
}

void c_scene_tile_definition::serialize(mm_archive& archive)
{
    serialize_lists(archive);
    archive.serialize("is_island", is_island);
    archive.serialize("is_volcanic", is_volcanic);
    archive.serialize("tile_type", tile_type);
    archive.serialize("is_purchasable", is_purchasable);
    archive.serialize("purchase_cost", purchase_cost);
    archive.serialize("sea_floor_height", sea_floor_height, default_sea_floor_height);
}

void c_scene_tile_definition::add_properties(c_properties_panel& panel)
{
    // clang-format off
    add_mode_row(panel, "tile type", tile_type, {
        {tile_type_none, "none"}, {tile_type_player, "player"}, {tile_type_uninhabited, "uninhabited"},
        {tile_type_civilian, "civilian"}, {tile_type_hospital, "hospital"}, {tile_type_police, "police"},
        {tile_type_science, "science"}, {tile_type_oil_rig, "oil rig"}, {tile_type_brinkfield, "brinkfield"},
        {tile_type_airport, "airport"}, {tile_type_wind_turbine, "wind turbine"}, {tile_type_wind_farm, "wind farm"}});
    // clang-format on
    add_field_row(panel, "Tile Has Island", is_island);
    add_field_row(panel, "Tile Is Volcanic", is_volcanic);
    add_field_row(panel, "Island Sea Floor Height", sea_floor_height);
    add_field_row(panel, "Tile Is Purchasable", is_purchasable);
    add_field_row(panel, "Tile Purchase Cost", purchase_cost);
}

bool c_scene_tile_definition::parse(const mm_string& text)
{
    clear();
    mm_archive archive(e_archive_format::xml, false);
    if (!archive.load_text(text))
        return false;
    archive.serialize("definition", *this);
    return true;
}

void c_scene_tile_definition::load(mm_file_system& files, const mm_string& path, uint32_t seasonal_flags)
{
    clear();
    if (path.empty())
        return;
    if (mm_string text; files.read_text_file(mm_file_root::rom, path, text) || !parse(text))
        log_once("Cannot read the tile file \"%s\"; the tile stays empty.", path.c_str());

    remove_out_of_season(seasonal_flags);
    for (c_scene_object_physics_static& object : physics_statics)
        object.load_physics(files);
    for (c_scene_object_physics_mesh_static& object : physics_meshes)
        object.load_physics(files);
}

void c_scene_tile_definition::place_in_world(c_scene& scene, const mm_vec2i& tile)
{
    mm_physics_scene& physics = *scene.physics;
    for_each_object([&](c_scene_object& object) { object.move_to_tile(physics, tile); });

    for (c_scene_object_physics_static& object : physics_statics)
        object.create_physics(physics);
    for (c_scene_object_physics_mesh_static& object : physics_meshes)
        object.create_physics(physics);
    for (c_scene_object_physics_dynamic& object : physics_dynamics)
        object.create_physics(physics);
    for (c_scene_object_ladder& ladder : ladders)
        ladder.create_physics(physics, *scene.ladders);

    const c_scene_object_link_context context = {*this, *scene.files, scene.resources};
    for (const c_scene_object_list* list :
         {&physics_statics.objects, &physics_meshes.objects, &static_meshes.objects, &physics_dynamics.objects,
          &screens.objects, &omni_lights.objects, &spot_lights.objects, &tube_lights.objects, &edit_areas.objects,
          &interactables.objects, &door_logic.objects, &light_logic.objects, &hangar_door_logic.objects,
          &audio_logic.objects, &rotation_logic.objects, &tile_markers.objects, &mission_zones.objects, &fires.objects,
          &train_tracks.objects})
    {
        for (const auto& object : *list)
            object->link_parent(context);
    }

    for (c_scene_object_tile_zone& zone : mission_zones)
        zone.register_heat_source(*scene.env_data);
    for (c_scene_object_fire& fire : fires)
        fire.create_source(*scene.env_data);
    resolve_train_tracks(train_tracks);
    number_objects();
}

void c_scene_tile_definition::resolve_links(c_scene& scene)
{
    for (c_scene_object_logic_two_pos& logic : door_logic)
        logic.resolve_targets(*this, *scene.physics);
    for (c_scene_object_logic_rotation& logic : rotation_logic)
        logic.resolve_targets(*this);
    for (c_scene_object_logic_light& logic : light_logic)
        logic.resolve_targets(*this);
    for (c_scene_object_logic_multi_switch& logic : hangar_door_logic)
        logic.resolve_targets(*this);
    for (c_scene_object_logic_audio& logic : audio_logic)
        logic.bind_sounds(*scene.sound_bank);
}

void c_scene_tile_definition::update(mm_physics_scene& physics, float wind_speed)
{
    for (c_scene_object_logic_rotation& logic : rotation_logic)
        logic.wind_factor = wind_speed / ticks_per_second;

    // Logic runs first, so that the children of what it moves follow in the same tick.
    for (const c_scene_object_list* list :
         {&door_logic.objects, &light_logic.objects, &audio_logic.objects, &rotation_logic.objects,
          &hangar_door_logic.objects, &static_meshes.objects, &physics_statics.objects, &physics_meshes.objects,
          &physics_dynamics.objects, &omni_lights.objects, &spot_lights.objects, &tube_lights.objects, &screens.objects,
          &edit_areas.objects, &tile_markers.objects, &mission_zones.objects, &interactables.objects, &fires.objects})
    {
        for (const auto& object : *list)
            object->update_root_transform(physics);
    }
    spread_fires();
}

void c_scene_tile_definition::spread_fires()
{
    constexpr float spreading_magnitude = 0.5f;
    constexpr float jump_distance = 5; // meters between the edges of two fires
    for (const c_scene_object_fire& fire : fires)
    {
        if (!(fire.magnitude > spreading_magnitude))
            continue;
        for (c_scene_object_fire& other : fires)
        {
            const double reach = fire.size + other.size + jump_distance;
            if (other.magnitude == 0 &&
                vec3d_distance_squared(fire.get_position(), other.get_position()) < reach * reach)
                other.magnitude = 0.001f;
        }
    }
}

void c_scene_tile_definition::release_resources(c_scene& scene)
{
    mm_physics_scene& physics = *scene.physics;
    for (c_scene_object_physics_static& object : physics_statics)
        object.destroy_physics(physics);
    for (c_scene_object_physics_mesh_static& object : physics_meshes)
        object.destroy_physics(physics);
    for (c_scene_object_physics_dynamic& object : physics_dynamics)
        object.destroy_physics(physics);
    for (c_scene_object_ladder& ladder : ladders)
        ladder.destroy_physics(physics, *scene.ladders);
    clear_lists();
}

void c_scene_tile_definition::serialize_state(mm_physics_scene& physics, mm_byte_stream& stream)
{
    serialize_object_states(physics, stream);
    if (!stream.writing)
        update_purchase_locks();
}

mm_buffer c_scene_tile_definition::write_state(mm_physics_scene& physics)
{
    return write_binary([&](mm_archive& archive) { serialize_state(physics, *archive.get_stream()); });
}

void c_scene_tile_definition::update_purchase_locks()
{
    for (c_scene_object_interactable& interactable : interactables)
        interactable.update_purchase_lock(*this);
    for (c_scene_object_tile_zone& zone : mission_zones)
        zone.update_purchase_lock(*this);
}

void c_scene_tile_definition::apply_purchase(mm_physics_scene& physics, c_scene_object_interactable& point)
{
    constexpr mm_vec3d out_of_sight = {0, -1000, 0};
    if (std::exchange(point.is_purchased, true))
        return;
    point.is_enabled = false;
    update_purchase_locks();

    for (c_scene_object* child : point.children)
    {
        if (!child->as_static_mesh() && !child->as_physics_mesh_static())
            continue;
        child->set_position(physics, child->get_position() + out_of_sight);
        child->relative_transform.columns[3].xyz += out_of_sight;
    }
}
