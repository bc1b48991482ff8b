#include "vehicle/body/mesh/vehicle_body_drawing.h"
#include "vehicle/body/hull/hull_forces.h"

#include "foundation/math/values.h"
#include "physics/joints/physics_constraint.h"
#include "physics/physics_scene_object.h"
#include "render/base/camera.h"
#include "render/base/immediate_drawing.h"
#include "render/base/render_state.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/body/links/vehicle_track.h"
#include "vehicle/body/voxels/voxel_face_table.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/propulsion/ground/wheel_advanced.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/component_geometry.h"
#include "vehicle/framework/mesh/draw_item_collector.h"

namespace
{
namespace debug_color
{
constexpr mm_color8 white = {255, 255, 255, 255}, red = {255, 0, 0, 255}, green = {0, 255, 0, 255},
                    blue = {0, 0, 255, 255}, yellow = {255, 255, 0, 255}, cyan = {0, 255, 255, 255},
                    magenta = {255, 0, 255, 255}, azure = {0, 128, 255, 255};
}

mm_mat4d translation_to(const mm_vec3d& position)
{
    mm_mat4d transform;
    mat4d_get_translation(transform) = position;
    return transform;
}

// Returns how much light a face gets, from 0 to 1.
float debug_shade(const mm_vec3& normal)
{
    return vec3_dot(normal, vec3_normalized({1, -5, 3})) * 0.5f + 0.5f;
}

uint8_t scaled_channel(uint8_t channel, float factor)
{
    return static_cast<uint8_t>(std::floor(channel * factor + 0.5f));
}

// Draws one body's overlays. Points are in the body's voxel grid, in meters, unless they are mm_vec3d.
struct body_debug_view
{
    mm_vec3d to_world(const mm_vec3& point) const { return transform * vec3d_init_from_vec3(point); }

    void line(const mm_vec3& from, const mm_vec3& to, mm_color8 color) const
    {
        drawing.draw_line(camera, to_world(from), to_world(to), color);
    }

    void cross(const mm_vec3& center, mm_color8 color) const
    {
        for (const mm_vec3& axis : {mm_vec3{1, 0, 0}, mm_vec3{0, 1, 0}, mm_vec3{0, 0, 1}})
            line(center - axis, center + axis, color);
    }

    void outline(const mm_vec3& corner, const mm_vec3& a, const mm_vec3& b, mm_color8 color) const
    {
        const mm_vec3 corners[] = {corner, corner + a, corner + a + b, corner + b};
        for (uint32_t i = 0; i < 4; ++i)
            line(corners[i], corners[(i + 1) % 4], color);
    }

    void face(const mm_vec3i& voxel, uint32_t kind, mm_color8 color) const
    {
        const std::vector<voxel_face_edge>& edges = get_voxel_face_table().kinds[kind].edges;
        const auto corner = [&](size_t i)
        { return to_world(voxel_face_edge_anchor(edges[i].id, voxel, edges[i].start)); };
        for (size_t i = 1; i + 1 < edges.size(); ++i)
            drawing.draw_triangle(camera, corner(0), corner(i), corner(i + 1), color);
    }

    void shaded_face(const mm_vec3i& voxel, uint32_t kind, mm_color8 color) const
    {
        const float shade = debug_shade(voxel_face_kind_unit_normal(kind));
        face(voxel, kind,
             {scaled_channel(color.r, shade), scaled_channel(color.g, shade), scaled_channel(color.b, shade), 255});
    }

    void draw_fluid_slots() const
    {
        for (c_scene_vehicle_component_dynamic_base* component : body.dynamic_components)
            for (uint32_t i = 0; i < component->get_fluid_slot_count(); ++i)
            {
                const c_vehicle_fluid_slot& slot = *component->get_fluid_slot(i);
                if (!slot.network || !slot.node)
                    continue;
                const auto gray = static_cast<uint8_t>(clamped(slot.network->contents.vol_total, 0.0f, 1.0f) * 255);
                const mm_vec3 position = voxel_to_position(component->to_body_voxel(slot.node->position));
                drawing.draw_sphere(camera, translation_to(to_world(position)), 0.1f, 4, {gray, gray, gray, 255});
            }
    }

    void draw_water_trails() const
    {
        using e_state = c_particle_water_point::e_state;
        for (const mm_shared_ptr<c_particle_water_trail>& trail : body.spray.water_trails.trails)
            for (uint32_t i = 0; i < trail->points.size(); ++i)
            {
                const c_particle_water_point& point = trail->points[i];
                const mm_color8 color = point.state == e_state::attached ? debug_color::red
                                        : point.state == e_state::flying ? debug_color::green
                                                                         : debug_color::white;
                drawing.draw_box_sized(camera, translation_to(point.position), {0.5, 0.5, 0.5}, color);
                if (i > 0)
                    drawing.draw_line(camera, point.position, trail->points[i - 1].position, debug_color::green);
            }
    }

    void draw_openings() const
    {
        for (const std::unique_ptr<c_vehicle_door_opening>& opening : body.door_openings)
        {
            const mm_vec3 a = voxel_to_position(opening->axis_a), b = voxel_to_position(opening->axis_b);
            const mm_color8 color = opening->frame_end ? (opening->open ? debug_color::cyan : debug_color::magenta)
                                                       : (opening->open ? debug_color::green : debug_color::red);
            outline(voxel_to_position(opening->voxel) - (a + b) / 2, a * static_cast<float>(opening->extent_a + 1),
                    b * static_cast<float>(opening->extent_b + 1), color);
        }
        for (const std::unique_ptr<c_vehicle_opening_end>& end : body.opening_ends)
            outline(voxel_to_position(end->voxel), voxel_to_position(end->axis_a) * static_cast<float>(end->extent_a),
                    voxel_to_position(end->axis_b) * static_cast<float>(end->extent_b), debug_color::yellow);
    }

    void draw_track(const c_vehicle_track& track) const
    {
        const c_scene_vehicle_component_wheel_advanced& wheel = *track.vertices[0].wheel;
        const mm_mat4d to_object = transform * translation_to(vec3d_init_from_vec3(body.centre_of_mass));
        uint32_t index = 0;
        for (const c_vehicle_track::link& link :
             track.place_links(wheel.hinge ? wheel.hinge->get_value() : wheel.prev_rotation))
        {
            const auto draw_box =
                link.is_on_wheel ? &mm_immediate_drawing::draw_box_solid_sized : &mm_immediate_drawing::draw_box_sized;
            (drawing.*draw_box)(camera, to_object * link.transform, {0.2, 0.3, 0.05},
                                color8_from_palette_index(index++));
        }

        const mm_mat3 rotation = mat4d_get_rotation(transform);
        const float radius = track.get_link_radius();
        for (size_t i = 0, count = track.vertices.size(); i < count; ++i)
        {
            const c_vehicle_track::vertex& at = track.vertices[i];
            const mm_vec3 center = body.centre_of_mass + at.position;
            const mm_vec3 previous_normal = track.vertices[(i + count - 1) % count].normal;
            draw_debug_angle_arc(drawing, camera, to_world(center), rotation * at.side, rotation * previous_normal,
                                 at.turn_angle, radius);
            line(center, center + previous_normal * radius, debug_color::cyan);
            line(center, center + at.normal * radius, debug_color::green);
            line(center, center + at.side * radius, debug_color::red);
            line(center, body.centre_of_mass + track.vertices[(i + 1) % count].position, debug_color::yellow);
            mm_mat4d facing;
            mat4d_set_rotation_z_to_direction(facing, rotation * at.side);
            drawing.draw_disc_solid(camera, facing, to_world(center), 0.05f, debug_color::white);
        }
    }

    void draw_fire(const c_vehicle_body_fire_region& region) const
    {
        region.for_each(
            [&](const mm_vec3i& voxel, const c_vehicle_body_fire_cell& cell)
            {
                for (const std::unique_ptr<c_vehicle_body_fire_face>& burning : cell.faces)
                    face(voxel, burning->kind, debug_color::red);
            });
    }

    // The leaves of the volume tree, blue where they are under water.
    void draw_hull_volume() const
    {
        const c_vehicle_hull& hull = body.simulation;
        for (uint32_t i = 0; i < hull.volume_tree.nodes.size(); ++i)
        {
            const c_hull_tree_node& node = hull.volume_tree.nodes[i];
            if (!node.is_leaf(i))
                continue;
            const mm_vec3d center = to_world(node.center);
            float height;
            hull.get_ocean_grid().get_height(center.x, center.z, height);
            const float half_height = vec3_dot(get_hull_steepness(transform), node.half_extents);
            const float wet = clamped((height - static_cast<float>(center.y)) / (2 * half_height) + 0.5f, 0.0f, 1.0f);
            const double side = std::cbrt(node.volume);
            drawing.draw_box_sized(camera, transform * translation_to(vec3d_init_from_vec3(node.center)),
                                   {side, side, side},
                                   {scaled_channel(255, 1 - wet), scaled_channel(255, 1 - wet), 255, 255});
        }
    }

    void draw_hull_cell_normals() const
    {
        const c_hull_tree& tree = body.simulation.face_tree;
        for (uint32_t i = 0; i < tree.nodes.size(); ++i)
            if (tree.nodes[i].is_leaf(i))
                for (const c_hull_tree_face& sum : tree.faces_of(tree.nodes[i]))
                    line(sum.center, sum.center + voxel_face_kind_unit_normal(sum.kind) * 0.5f, debug_color::white);
    }

    // The outer hull has palette color 0, and compartment i has color i + 1.
    void draw_hull_faces() const
    {
        const c_vehicle_hull& hull = body.simulation;
        std::map<c_voxel_face, uint32_t> compartments;
        for (uint32_t i = 0; i < hull.compartments.size(); ++i)
            for (const c_voxel_face& wall : hull.compartments[i]->faces)
                compartments[wall] = i + 1;
        hull.elements.for_each(
            [&](const mm_vec3i& voxel, const c_vehicle_hull::element& element)
            {
                for (uint32_t kind = 0; kind < voxel_face_kind_count; ++kind)
                {
                    if (!(element.walked >> kind & 1) || hull.has_door_face(voxel, kind))
                        continue;
                    const auto found = compartments.find({voxel, kind});
                    shaded_face(voxel, kind,
                                color8_from_palette_index(found == compartments.end() ? 0 : found->second & 15));
                }
            });
    }

    void draw_water_samples(mm_color8 color) const
    {
        body.simulation.get_ocean_grid().for_each_triangle(
            [&](const mm_vec3d(&corners)[3], const mm_vec3& velocity)
            {
                for (uint32_t i = 0; i < 3; ++i)
                {
                    drawing.draw_box_sized(camera, translation_to(corners[i]), {0.25, 0.25, 0.25}, color);
                    drawing.draw_line(camera, corners[i], corners[i] + vec3d_init_from_vec3(velocity), color);
                    drawing.draw_line(camera, corners[i], corners[(i + 1) % 3], color);
                }
            });
    }

    void draw_door_faces(mm_color8 color) const
    {
        body.simulation.door_elements.for_each(
            [&](const mm_vec3i& voxel, uint64_t kinds)
            {
                for (uint32_t kind = 0; kind < voxel_face_kind_count; ++kind)
                    if (kinds >> kind & 1)
                    {
                        const float shade = debug_shade(voxel_face_kind_unit_normal(kind));
                        face(voxel, kind,
                             {scaled_channel(color.r, shade / 2), scaled_channel(color.g, shade / 2),
                              scaled_channel(color.b, shade), 127});
                    }
            });
    }

    void draw_debug_overlays(uint32_t flags, mm_color8 color) const
    {
        const c_vehicle_hull& hull = body.simulation;
        if (hull.volume_tree.nodes.empty())
            return;
        const auto set_occluded = [](bool is_occluded)
        {
            mm_render_state::set_depth(is_occluded, is_occluded);
            mm_render_state::set_cull_enabled(is_occluded);
        };
        set_occluded(false);
        if (flags & vehicle_debug_hull_volume)
            draw_hull_volume();
        if (flags & vehicle_debug_hull_faces)
            draw_hull_cell_normals();
        set_occluded(true);
        if (flags & vehicle_debug_hull_faces)
            draw_hull_faces();
        if (flags & vehicle_debug_water_samples)
            draw_water_samples(color);
        if (flags & vehicle_debug_hull_forces)
        {
            const mm_vec3d origin = to_world(body.centre_of_mass);
            drawing.draw_line(camera, origin, origin + vec3d_init_from_vec3(hull.force), {255, 0, 100, 255});
            drawing.draw_line(camera, origin, origin + vec3d_init_from_vec3(hull.torque), {0, 255, 100, 255});
        }
        mm_render_state::set_depth(true, false);
        draw_door_faces(color);
        mm_render_state::set_depth(true, true);
    }

    void draw(uint32_t flags, bool skip_compartments) const
    {
        using namespace debug_color;
        cross({}, cyan);
        if (body.physics_object)
            drawing.draw_box_sized(camera, body.physics_object->transform, {0.2, 0.2, 0.2}, magenta);
        else
            cross(body.centre_of_mass, magenta);
        draw_fluid_slots();
        draw_water_trails();
        draw_openings();
        for (const c_vehicle_body_breach& breach : body.breaches.get())
            drawing.draw_sphere(camera, translation_to(to_world(body.centre_of_mass + breach.position)),
                                static_cast<float>(breach.sides.size()), 8, azure);
        for (const std::unique_ptr<c_vehicle_track>& track : body.tracks)
            draw_track(*track);
        draw_fire(body.fire.outer_region);
        for (const c_vehicle_body_fire_region& region : body.fire.compartment_regions)
            draw_fire(region);
        constexpr mm_color8 body_colors[] = {white, red, green, blue, yellow, cyan, magenta};
        if (!skip_compartments)
            draw_debug_overlays(flags, body_colors[body.get_index() % std::size(body_colors)]);
        for (const std::unique_ptr<c_vehicle_door_link>& link : body.simulation.door_links)
            for (uint32_t i = 0; link->opening->open && i < 4; ++i)
                line(link->corner[i], link->corner[(i + 1) % 4], yellow);
    }

    const c_scene_vehicle_body& body;
    const mm_mat4d transform;
    mm_immediate_drawing& drawing;
    const mm_camera& camera;
};

bool is_full(const c_mesh_render_list& list, const c_component_render_options& options)
{
    return options.collector && list.size() + options.collector->lasers.size() >= options.collector->max_items;
}

void render_tracks(const c_scene_vehicle_body& body, c_mesh_render_list& list, const mm_mat4d& world_transform,
                   const mm_mat4d& previous_transform, const c_component_render_options& options)
{
    const mm_mat4d to_object = translation_to(vec3d_init_from_vec3(body.centre_of_mass));
    for (const std::unique_ptr<c_vehicle_track>& track : body.tracks)
    {
        if (is_full(list, options))
            return;
        const c_scene_vehicle_component_wheel_advanced& wheel = *track->vertices[0].wheel;
        // A link's basis is left-handed, so its triangles are reversed.
        for (const c_vehicle_track::link& link : track->place_links(wheel.prev_rotation))
            add_mesh_resource_to_render_list(
                wheel.definition->family_meshes->wheel_track_mesh,
                {list, world_transform * to_object * link.transform, previous_transform * to_object * link.transform},
                true);
    }
}
} // namespace

void render_body(c_scene_vehicle_body& body, c_mesh_render_list& list, const mm_mat4d& world_transform,
                 const mm_mat4d& previous_transform, const c_component_render_options& options,
                 c_mesh_render_list* extra_list)
{
    render_tracks(body, list, world_transform, previous_transform, options);
    c_component_render_options body_options = options;
    body_options.is_static = body.is_static;
    for (c_scene_vehicle_component_dynamic_base* component : body.dynamic_components)
    {
        if (is_full(list, options))
            break;
        const bool is_drawn =
            component->has_dynamic_render() && (options.is_forced || !component->is_deferred_render());
        if (!is_drawn && !extra_list)
            continue;
        const mm_mat4d local = mat4d_init_from_mat4(component->get_local_transform());
        if (is_drawn)
            component->render(list, world_transform * local, previous_transform * local, body_options);
        if (extra_list)
            component->render_extra(*extra_list, world_transform * local);
    }
}

void draw_vehicle_debug(const c_scene_vehicle& vehicle, mm_immediate_drawing& drawing, const mm_camera& camera,
                        uint32_t flags, std::span<const bool> enabled_types)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
    {
        const mm_mat4d transform = vehicle.transform * mat4d_init_from_mat4(body->local_transform);
        if (flags & vehicle_debug_bodies)
            body_debug_view{*body, transform, drawing, camera}.draw(flags, vehicle.bodies[0]->is_static);
        for (const c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            if (component->get_type() < enabled_types.size() && enabled_types[component->get_type()])
                component->draw_debug_overlay(drawing, camera,
                                              transform * mat4d_init_from_mat4(component->get_local_transform()));
    }
}

void draw_debug_angle_arc(mm_immediate_drawing& drawing, const mm_camera& camera, const mm_vec3d& center,
                          const mm_vec3& axis, const mm_vec3& start_direction, float angle, float radius)
{
    const mm_vec3 tangent = vec3_normalized(vec3_cross(axis, start_direction));
    for (float t = 0; t < angle; t += pi / 10)
    {
        mm_mat4d turn;
        mat4d_set_rotation_axis_angle(turn, vec3d_init_from_vec3(axis), t);
        const mm_vec3d point = center + turn * vec3d_init_from_vec3(start_direction * radius);
        const float progress = 255 * t / angle;
        drawing.draw_line(camera, point, point + turn * vec3d_init_from_vec3(tangent * 0.2f),
                          {static_cast<uint8_t>(255 - progress), static_cast<uint8_t>(progress), 0, 255});
    }
}
