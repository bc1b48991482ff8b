#include "vehicle/body/links/vehicle_track.h"

#include "vehicle/body/links/signed_axes.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/components/propulsion/ground/wheel.h"
#include "vehicle/components/propulsion/ground/wheel_advanced.h"

#include <algorithm>
#include <map>

namespace
{
using track_vertex = c_vehicle_track::vertex;

// Positive if b turns counter-clockwise from a.
int32_t cross_2d(mm_vec2i a, mm_vec2i b)
{
    return a.x * b.y - a.y * b.x;
}

// Graham scan, clockwise. Wheels on a straight part of the outline stay in the loop.
std::vector<track_vertex> find_convex_loop(std::vector<track_vertex> points)
{
    std::iter_swap(points.begin(), std::ranges::min_element(points, {},
                                                            [](const track_vertex& v) {
                                                                return std::pair{v.point.y, v.point.x};
                                                            }));
    const mm_vec2i pivot = points[0].point;
    std::sort(points.begin() + 1, points.end(),
              [&](const track_vertex& first, const track_vertex& second)
              {
                  const mm_vec2i a = first.point - pivot, b = second.point - pivot;
                  const int32_t turn = cross_2d(a, b);
                  return turn != 0 ? turn < 0 : a.x * a.x + a.y * a.y < b.x * b.x + b.y * b.y;
              });
    // The loop returns to the pivot along the last ray, so that one is walked inward.
    const auto last_ray = std::find_if(points.begin() + 1, points.end(),
                                       [&](const track_vertex& v)
                                       { return cross_2d(v.point - pivot, points.back().point - pivot) == 0; });
    if (last_ray != points.begin() + 1)
        std::reverse(last_ray, points.end());

    std::vector<track_vertex> loop;
    for (const track_vertex& next : points)
    {
        while (loop.size() >= 2 &&
               cross_2d(loop.back().point - loop.end()[-2].point, next.point - loop.end()[-2].point) > 0)
            loop.pop_back();
        loop.push_back(next);
    }
    return loop;
}

void measure_track(c_vehicle_track& track, float link_length)
{
    const size_t count = track.vertices.size();
    const mm_vec3 u = vec3i_to_vec3(track.axis_u), w = vec3i_to_vec3(track.axis_w);
    for (size_t i = 0; i < count; ++i)
    {
        track_vertex& vertex = track.vertices[i];
        const mm_vec2i step = track.vertices[(i + 1) % count].point - vertex.point;
        const mm_vec3 edge = (u * static_cast<float>(step.x) + w * static_cast<float>(step.y)) * voxel_size;
        const mm_vec3 direction = vec3_normalized(edge);
        vertex.position = vertex.wheel->get_body_position();
        vertex.edge_normal = {-vec3_dot(direction, w), vec3_dot(direction, u)};
        vertex.normal = u * vertex.edge_normal.x + w * vertex.edge_normal.y;
        vertex.side = vec3_normalized(vec3_cross(vertex.normal, direction));
        vertex.basis = {{direction, vertex.side, -vertex.normal}};
        vertex.links = vec3_length(edge) / link_length;
        track.length += vec3_length(edge);
    }
    const float whole_links = std::floor(track.length / link_length + 0.5f);
    track.link_count = truncate_to_u32(whole_links) + 8;
    track.link_scale = whole_links * link_length / track.length;
    for (size_t i = 0; i < count; ++i)
    {
        track_vertex& vertex = track.vertices[i];
        vertex.links *= track.link_scale;
        vertex.turn_angle =
            std::acos(clamped(vec3_dot(vertex.normal, track.vertices[(i + count - 1) % count].normal), -1.0f, 1.0f));
    }
}
} // namespace

void c_scene_vehicle_body::build_tracks()
{
    tracks.clear();
    std::vector<c_scene_vehicle_component_wheel*> simple_wheels;
    for (c_scene_vehicle_component_base* component : dynamic_components)
        if (auto* const wheel = dynamic_cast<c_scene_vehicle_component_wheel*>(component))
            simple_wheels.push_back(wheel);
    for (c_scene_vehicle_component_wheel* wheel : simple_wheels)
        wheel->wheel_count = static_cast<uint32_t>(simple_wheels.size());
    std::vector<c_vehicle_track> sets;
    std::map<std::array<int32_t, 5>, size_t> set_indices;
    for (c_scene_vehicle_component_base* component : dynamic_components)
    {
        c_scene_vehicle_component_wheel_advanced* const wheel = component->as_wheel_advanced();
        if (!wheel || !wheel->is_track_wheel() || !wheel->has_valid_rotation())
            continue;
        const mm_vec3i u = get_signed_axis(*wheel, 0), s = get_signed_axis(*wheel, 1), w = get_signed_axis(*wheel, 2);
        // Wheels may be mirrored or turned within the plane.
        const auto index_of = [](const mm_vec3i& axis) { return axis.x != 0 ? 0 : axis.y != 0 ? 1 : 2; };
        const auto [entry, is_new] = set_indices.try_emplace(
            {static_cast<int32_t>(wheel->definition->settings->wheel_type), index_of(u),
             static_cast<int32_t>(voxel_direction_index(s)), index_of(w), vec3i_dot(s, wheel->voxel_position)},
            sets.size());
        if (is_new)
            sets.push_back({.rotation = mat3i_to_mat3(wheel->rotation),
                            .origin = wheel->voxel_position,
                            .axis_u = u,
                            .axis_w = w,
                            .axis_s = s});
        c_vehicle_track& set = sets[entry->second];
        const mm_vec3i offset = wheel->voxel_position - set.origin;
        set.vertices.push_back({wheel, {vec3i_dot(offset, u), vec3i_dot(offset, w)}});
    }

    for (c_vehicle_track& set : sets)
    {
        if (set.vertices.size() < 2)
            continue;
        set.vertices = find_convex_loop(std::move(set.vertices));
        measure_track(set, set.vertices[0].wheel->definition->settings->wheel_wishbone_length);
        tracks.push_back(std::make_unique<c_vehicle_track>(std::move(set)));
    }
}

void c_vehicle_track::share_spin() const
{
    // Angles wrap around, so they are averaged as differences from the first one.
    const auto sense_of = [](const vertex& member) { return member.wheel->spin_flip ? -1.0f : 1.0f; };
    const float reference = sense_of(vertices[0]) * vertices[0].wheel->prev_rotation;
    const float share = 1 / static_cast<float>(vertices.size());
    float speed = 0, angle = reference;
    for (const vertex& member : vertices)
    {
        speed += sense_of(member) * member.wheel->rotation_speed * share;
        angle += std::remainder(sense_of(member) * member.wheel->prev_rotation - reference, 2 * pi) * share;
    }
    for (const vertex& member : vertices)
    {
        member.wheel->rotation_speed = sense_of(member) * speed;
        member.wheel->prev_rotation = sense_of(member) * angle;
        member.wheel->track_engaged = true;
    }
}

// Eight links make up one turn of a wheel.
float c_vehicle_track::get_link_radius() const
{
    return vertices[0].wheel->definition->settings->wheel_wishbone_length / 2 / std::tan(pi / 8);
}

std::vector<c_vehicle_track::link> c_vehicle_track::place_links(float wheel_angle) const
{
    constexpr float link_angle = pi / 4;
    const c_scene_vehicle_component_wheel_advanced& first = *vertices[0].wheel;
    const mm_vec3 shift = vec3i_to_vec3(axis_s) * first.definition->get_variant(0).constraint_pos_parent.y;
    const float radius = get_link_radius();
    std::vector<link> links;
    const auto add = [&](const mm_mat3& basis, const mm_vec3& center, bool is_on_wheel)
    {
        link& added = links.emplace_back(link{mm_mat4d(), is_on_wheel});
        mat4d_set_rotation(added.transform, basis);
        mat4d_get_translation(added.transform) = vec3d_init_from_vec3(center + shift - basis.columns[2] * radius);
    };

    // The distance to the next link from the start of the current arc or edge, in links.
    const mm_vec3i signs = first.definition->get_mirror_signs();
    float next = (signs.x != signs.z ? wheel_angle : -wheel_angle) / link_angle;
    next = clamped(next - std::floor(next), 0.0f, 1.0f);
    for (size_t i = 0; i < vertices.size(); ++i)
    {
        const vertex& at = vertices[i];
        const float arc = at.turn_angle / link_angle;
        for (; next < arc; ++next)
        {
            mm_mat4d turn;
            mat4d_set_rotation_axis_angle(turn, vec3d_init_from_vec3(at.side), (next - arc) * link_angle);
            add(mat4d_get_rotation(turn) * at.basis, at.position, true);
        }
        for (next -= arc; next < at.links; ++next)
            add(at.basis, lerp(at.position, vertices[(i + 1) % vertices.size()].position, next / at.links), false);
        next -= at.links;
    }
    return links;
}
