#include "scene/objects/scene_object_container.h"

#include "foundation/io/archive.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/light_objects.h"
#include "scene/objects/logic_objects.h"
#include "scene/objects/marker_objects.h"
#include "scene/objects/scenery_objects.h"

namespace
{

using container = c_scene_object_container;

struct c_object_list_row
{
    const char* list_element;
    const char* item_element;
    c_scene_object_list& (*get)(container&);
    void (*append)(container&);
};

template <auto member> constexpr c_object_list_row make_list_row(const char* list_element, const char* item_element)
{
    return {list_element, item_element,
            [](container& owner) -> c_scene_object_list& { return (owner.*member).objects; },
            [](container& owner) { (owner.*member).add(); }};
}

// In the order of the tile file.
constexpr c_object_list_row object_list_rows[] = {
    make_list_row<&container::static_meshes>("meshes", "mesh"),
    make_list_row<&container::physics_statics>("physics_objects", "physics_object"),
    make_list_row<&container::physics_meshes>("physics_meshes", "physics_mesh"),
    make_list_row<&container::physics_dynamics>("physics_dynamics", "physics_object"),
    make_list_row<&container::omni_lights>("lights_omni", "light"),
    make_list_row<&container::spot_lights>("lights_spot", "light"),
    make_list_row<&container::tube_lights>("lights_tube", "light"),
    make_list_row<&container::screens>("screens", "screen"),
    make_list_row<&container::edit_areas>("edit_areas", "edit_area"),
    make_list_row<&container::interactables>("interactables", "interactable"),
    make_list_row<&container::door_logic>("door_logic_nodes", "logic"),
    make_list_row<&container::light_logic>("light_logic_nodes", "logic"),
    make_list_row<&container::rotation_logic>("rotation_logic_nodes", "logic"),
    make_list_row<&container::hangar_door_logic>("hangar_door_logic_nodes", "logic"),
    make_list_row<&container::audio_logic>("audio_logic_nodes", "logic"),
    make_list_row<&container::tile_markers>("tile_markers", "markers"),
    make_list_row<&container::mission_zones>("mission_zones", "zone"),
    make_list_row<&container::dynamic_markers>("dynamic_markers", "dynamic_marker"),
    make_list_row<&container::ladders>("ladders", "ladder"),
    make_list_row<&container::perches>("perches", "perch"),
    make_list_row<&container::fires>("fires", "fire"),
    make_list_row<&container::train_tracks>("train_tracks", "track"),
    make_list_row<&container::volcano_markers>("volcano_markers", "volcano"),
    make_list_row<&container::mineral_rocks>("mineral_rocks", "rock"),
};

template <class... list_types> auto in_order(const list_types&... lists)
{
    return std::array{&lists.objects...};
}

// The search order decides between objects that share an id.
auto get_search_order(const container& c)
{
    return in_order(c.static_meshes, c.physics_statics, c.physics_meshes, c.physics_dynamics, c.omni_lights,
                    c.spot_lights, c.tube_lights, c.screens, c.edit_areas, c.interactables, c.door_logic, c.light_logic,
                    c.hangar_door_logic, c.audio_logic, c.rotation_logic, c.tile_markers, c.mission_zones,
                    c.dynamic_markers, c.ladders, c.perches, c.fires, c.train_tracks, c.volcano_markers,
                    c.mineral_rocks);
}

} // namespace

// The order is part of the protocol.
void c_scene_object_container::number_objects()
{
    object_counter = 0;
    for (const bool are_decorations : {false, true})
    {
        for (const c_scene_object_list* list :
             in_order(static_meshes, omni_lights, spot_lights, tube_lights, edit_areas, interactables, door_logic,
                      light_logic, hangar_door_logic, rotation_logic, audio_logic, screens, physics_meshes,
                      physics_statics, physics_dynamics, tile_markers, mission_zones, dynamic_markers, train_tracks,
                      ladders, perches, fires, volcano_markers, mineral_rocks))
        {
            for (const auto& object : *list)
            {
                if (object->is_decoration == are_decorations)
                    object->object_index = ++object_counter;
            }
        }
    }
}

// The order is part of the tile state file and the protocol.
void c_scene_object_container::serialize_object_states(mm_physics_scene& physics, mm_byte_stream& stream)
{
    for (const c_scene_object_list* list : in_order(interactables, static_meshes, physics_statics, physics_meshes,
                                                    physics_dynamics, omni_lights, spot_lights, tube_lights, door_logic,
                                                    light_logic, rotation_logic, hangar_door_logic, audio_logic, fires))
    {
        for (const auto& object : *list)
        {
            if (!object->is_decoration)
                object->serialize_state(physics, stream);
        }
    }
}

template <class predicate> static c_scene_object* find_first_object(const container& owner, predicate matches)
{
    for (const c_scene_object_list* list : get_search_order(owner))
    {
        for (const auto& object : *list)
        {
            if (matches(*object))
                return object.get();
        }
    }
    return nullptr;
}

c_scene_object* c_scene_object_container::find_object(uint32_t object_index) const
{
    return find_first_object(*this, [&](const c_scene_object& object) { return object.object_index == object_index; });
}

c_scene_object* c_scene_object_container::find_object_by_id(const mm_string& id) const
{
    return find_first_object(*this, [&](const c_scene_object& object) { return object.id == id; });
}

void c_scene_object_container::for_each_object(const std::function<void(c_scene_object&)>& visit) const
{
    for (const c_scene_object_list* list : get_search_order(*this))
    {
        for (const auto& object : *list)
            visit(*object);
    }
}

bool c_scene_object_container::remove_object(c_scene_object& object, mm_physics_scene& physics,
                                             c_scene_ladder_list& ladder_list)
{
    for (const c_object_list_row& row : object_list_rows)
    {
        c_scene_object_list& list = row.get(*this);
        for (uint32_t i = 0; i < list.size(); ++i)
        {
            if (list[i].get() != &object)
                continue;
            if (c_scene_object_physics_static* const solid = object.as_physics_static())
                solid->destroy_physics(physics);
            else if (c_scene_object_physics_mesh_static* const terrain = object.as_physics_mesh_static())
                terrain->destroy_physics(physics);
            else if (c_scene_object_physics_dynamic* const box = object.as_physics_dynamic())
                box->destroy_physics(physics);
            else if (c_scene_object_ladder* const ladder = object.as_ladder())
                ladder->destroy_physics(physics, ladder_list);
            for_each_object([&](c_scene_object& other) { other.unlink(object); });
            list.remove_at_swap(i);
            return true;
        }
    }
    return false;
}

void c_scene_object_container::serialize_lists(mm_archive& archive)
{
    for (const c_object_list_row& row : object_list_rows)
    {
        c_scene_object_list& list = row.get(*this);
        archive.serialize_items(row.list_element, row.item_element, list.size(),
                                [&](uint32_t i)
                                {
                                    if (!archive.is_writing())
                                        row.append(*this);
                                    (archive.is_writing() ? list[i] : list.back())->serialize(archive);
                                });
    }
}

void c_scene_object_container::remove_out_of_season(uint32_t seasonal_flags)
{
    for (const c_object_list_row& row : object_list_rows)
    {
        c_scene_object_list& list = row.get(*this);
        for (uint32_t i = list.size(); i-- > 0;)
        {
            if (!list[i]->is_in_season(seasonal_flags))
                list.remove_at(i);
        }
    }
}

void c_scene_object_container::clear_lists()
{
    for (const c_object_list_row& row : object_list_rows)
        row.get(*this).clear();
}
