// The developer's view of a tile's objects, collision shapes and sea floor.
#include "physics/physics_scene_object.h"
#include "physics/shapes/physics_mesh_data.h"
#include "render/base/camera.h"
#include "render/base/immediate_drawing.h"
#include "render/base/render_state.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/light_objects.h"
#include "scene/objects/logic_objects.h"
#include "scene/objects/marker_objects.h"
#include "scene/objects/scenery_objects.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/streaming/simulating_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "world_objects/movables/movable_type.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"

namespace
{

constexpr mm_color8 from_abgr(uint32_t packed)
{
    return std::bit_cast<mm_color8>(packed);
}

class c_tile_debug_painter
{
public:
    c_tile_debug_painter(mm_immediate_drawing& target, const mm_camera& view) : drawing(target), camera(view) {}

    void draw_areas(const c_scene_tile_definition& tile)
    {
        for (const c_scene_object_edit_grid& area : tile.edit_areas)
            drawing.draw_box_sized(camera, area.transform, vec3d_init_from_vec3(area.size), from_abgr(0xffff00ff));
        for (const c_scene_object_interactable& interactable : tile.interactables)
            drawing.draw_box(camera, interactable.transform, from_abgr(0xff0000ff), interactable.bounds);
        for (const auto& [list, color] : {std::pair(&tile.door_logic.objects, 0xff378c2d),
                                          {&tile.hangar_door_logic.objects, 0xffff8282},
                                          {&tile.rotation_logic.objects, 0xff410082},
                                          {&tile.light_logic.objects, 0xff0f9696},
                                          {&tile.audio_logic.objects, 0xffff0000}})
        {
            for (const auto& logic : *list)
                drawing.draw_box_solid_sized(camera, logic->transform, {1, 1, 1}, from_abgr(color));
        }
        for (const c_scene_object_screen& screen : tile.screens)
            drawing.draw_box_sized(camera, screen.transform, {screen.width, screen.height, 0.1},
                                   color8_from_vec3(screen.background_color.xyz));

        for (const c_scene_object_tile_marker& marker : tile.tile_markers)
            draw_marker(marker);
        for (const c_scene_object_tile_zone& zone : tile.mission_zones)
        {
            static constexpr uint32_t colors[] = {0x4bff8000, 0x4b80ff00, 0x4bdcff00, 0x4b55f032, 0x4b2d81ff};
            const mm_color8 color = from_abgr(zone.zone_type < std::size(colors) ? colors[zone.zone_type] : 0xffffffff);
            drawing.draw_box_solid(camera, zone.transform, color, zone.inner_bounds);
            drawing.draw_box(camera, zone.transform, color, zone.outer_bounds);
        }
    }

    void draw_places(const c_scene_tile_definition& tile)
    {
        for (const c_scene_object_dynamic_marker& marker : tile.dynamic_markers)
            drawing.draw_box_solid_sized(camera, marker.transform, get_prop_size(marker.item_type),
                                         from_abgr(0x324191ff));
        for (const c_scene_object_ladder& ladder : tile.ladders)
        {
            drawing.draw_box(camera, ladder.transform, from_abgr(0xffff8282), ladder.get_local_box());
            drawing.draw_box(camera, ladder.transform, from_abgr(0xffffffff),
                             {{-0.375, 0, 0.125}, {0.375, ladder.height, 0.875}});
        }
        for (const c_scene_object_perch& perch : tile.perches)
            drawing.draw_box_solid(camera, perch.transform, from_abgr(0x32ff00f2), {{-0.5, 0, -0.5}, {0.5, 1, 0.5}});
        for (const c_scene_object_fire& fire : tile.fires)
            drawing.draw_sphere(camera, fire.transform, 2.5f, 6, from_abgr(0xffffffff));
        for (const c_scene_object_train_track& track : tile.train_tracks)
        {
            drawing.draw_sphere(camera, track.transform, 0.8f, 6, from_abgr(0xffff3f7f));
            for (const train_track_link& link : track.links)
                drawing.draw_line(camera, track.get_position(), link.target->get_position(), from_abgr(0xffff3f7f));
        }
        for (const c_scene_object_volcano_marker& marker : tile.volcano_markers)
        {
            if (marker.is_in_season(get_seasonal_flags()))
                draw_upright_cylinder(marker.transform, marker.radius, marker.height, 16, 0xff00c0ff);
        }
        for (const c_scene_object_mineral_rock& rock : tile.mineral_rocks)
        {
            drawing.draw_sphere(camera, rock.transform, 2.8f, 6, from_abgr(0xffdedede));
            drawing.draw_line_transformed(camera, rock.transform, {}, {0, 4, 0}, from_abgr(0xffdedede));
        }
    }

    void draw_static_physics(const c_scene_tile_definition& tile, bool is_solid)
    {
        for (const c_scene_object_physics_static& object : tile.physics_statics)
        {
            for (uint32_t i = 0; object.physics_object && i < object.physics_object->parts.size(); ++i)
            {
                const mm_array<mm_vec3>& points = object.physics_object->parts[i].vertices;
                draw_edges(object.transform, {points.data(), points.size()},
                           {uint8_t(41 * i % 255), uint8_t(71 * i % 255), uint8_t(52 * i % 255), 255});
            }
        }
        if (!is_solid)
            return;
        mm_render_state::clear_depth();
        mm_render_state::set_depth(true, true);
        for (uint32_t i = 0; i < tile.physics_meshes.size(); ++i)
        {
            const c_scene_object_physics_mesh_static& object = tile.physics_meshes[i];
            for (uint32_t part = 0; object.physics_mesh && part < object.physics_mesh->parts.size(); ++part)
            {
                const mm_array<mm_vec3>& corners = object.physics_mesh->parts[part].vertices;
                draw_shaded(object.transform, {corners.data(), corners.size()}, color8_from_palette_index(i + part));
            }
        }
        mm_render_state::set_depth(false, false);
    }

    // These two take three corners per triangle.
    void draw_edges(const mm_mat4d& transform, std::span<const mm_vec3> corners, mm_color8 color)
    {
        for (size_t i = 0; i < corners.size() / 3 * 3; ++i)
            drawing.draw_line_transformed(camera, transform, vec3d_init_from_vec3(corners[i]),
                                          vec3d_init_from_vec3(corners[i % 3 == 2 ? i - 2 : i + 1]), color);
    }

    void draw_shaded(const mm_mat4d& transform, std::span<const mm_vec3> corners, mm_color8 color)
    {
        const mm_vec3d light = vec3d_normalized({1, 3, 2});
        for (size_t i = 0; i + 2 < corners.size(); i += 3)
        {
            const auto corner = [&](size_t offset) { return transform * vec3d_init_from_vec3(corners[i + offset]); };
            const mm_vec3d a = corner(0), b = corner(1), c = corner(2);
            const double shade = 0.5 + 0.5 * vec3d_dot(vec3d_normalized(vec3d_cross(c - a, b - a)), light);
            drawing.draw_triangle(camera, a, b, c, color8_lerp({0, 0, 0, 255}, color, static_cast<float>(shade)));
        }
    }

private:
    void draw_upright_cylinder(const mm_mat4d& transform, float radius, float height, uint32_t segments, uint32_t color)
    {
        mm_mat4d upright;
        mat4d_set_rotation_x(upright, pi_f64 / 2);
        drawing.draw_cylinder(camera, transform * upright, radius, height, segments, from_abgr(color));
    }

    void draw_marker(const c_scene_object_tile_marker& marker)
    {
        static constexpr uint32_t colors[] = {0xff3232ff, 0xffffff80, 0xff64ff00, 0xffff8000, 0xff0080ff,
                                              0xffff0000, 0xff00c8ff, 0xff0078ff, 0xff05e61e, 0xfffa0fa5,
                                              0xffb942f4, 0xff7d4200, 0xff7d0042, 0xff7d4200, 0xffff00ff};
        const uint32_t color = marker.marker_type < std::size(colors) ? colors[marker.marker_type] : 0xffffffff;
        if (marker.marker_type == 0 || marker.marker_type == marker.npc) // as large as a character
            draw_upright_cylinder(marker.transform, 0.22f, 1.6f, 8, color);
        else
            drawing.draw_sphere(camera, marker.transform, marker.radius, 6, from_abgr(color));
    }

    static mm_vec3d get_prop_size(int32_t item_type)
    {
        constexpr int32_t first_prop = 4, last_prop = 56;
        const e_dynamic_object_type type{item_type};
        if (type == e_dynamic_object_type::flare || type == e_dynamic_object_type::glow_stick)
            return {0.25, 0.25, 0.25};
        if (item_type < first_prop || item_type > last_prop)
            return {};
        return vec3d_init_from_vec3(movable_type_size(get_movable_type(c_pseudo_object(0, {}, type))));
    }

    mm_immediate_drawing& drawing;
    const mm_camera& camera;
};

} // namespace

void c_scene_tile_definition::draw_debug(mm_immediate_drawing& drawing, const mm_camera& camera, uint32_t flags) const
{
    c_tile_debug_painter painter(drawing, camera);
    if (flags & tile_debug_objects)
    {
        painter.draw_areas(*this);
        painter.draw_places(*this);
    }
    if (flags & (tile_debug_objects | tile_debug_solid_physics))
        painter.draw_static_physics(*this, flags & tile_debug_solid_physics);
    for (uint32_t i = 0; flags & tile_debug_objects && i < physics_dynamics.size(); ++i)
        drawing.draw_box_solid_sized(camera, physics_dynamics[i].transform,
                                     vec3d_init_from_vec3(physics_dynamics[i].size), from_abgr(0x3200ff00));
}

void c_tile_physics_quadrant::draw_debug(mm_immediate_drawing& drawing, const mm_camera& camera, bool filled) const
{
    constexpr mm_color8 color = from_abgr(0xff53257e);
    c_tile_debug_painter painter(drawing, camera);
    drawing.draw_box(camera, transform, from_abgr(0xff8000ff), bounds);
    painter.draw_edges(transform, get_triangles(), color);
    if (!filled)
        return;
    mm_render_state::clear_depth();
    mm_render_state::set_depth(true, true);
    painter.draw_shaded(transform, get_triangles(), color);
    mm_render_state::set_depth(false, false);
}

void c_tile_streaming_manager::draw_debug(mm_immediate_drawing& drawing, const mm_camera& camera, uint32_t flags) const
{
    const c_pseudo_data_tile* const tile = find_tile_at(camera.transform.columns[3].xyz);
    const c_simulating_tile* const instance = tile ? tile->get_instance() : nullptr;
    if (!instance)
        return;
    instance->definition.draw_debug(drawing, camera, flags);
    for (uint32_t slot = 0; flags & tile_debug_sea_floor && slot < std::size(instance->quadrants); ++slot)
        instance->quadrants[slot].draw_debug(drawing, camera, flags & tile_debug_solid_physics);
}
