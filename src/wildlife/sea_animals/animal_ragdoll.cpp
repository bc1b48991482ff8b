#include "wildlife/sea_animals/animal_ragdoll.h"

#include "characters/skeletal_animation.h"
#include "environment/ocean/scene_ocean.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "wildlife/sea_animals/animal_wake.h"
#include "wildlife/wildlife_math.h"

mm_physics_scene_object_capsule* c_animal_ragdoll::build(mm_physics_scene& physics,
                                                         const c_skeletal_animation& skeleton,
                                                         c_physics_user_record& owner, const mm_mat4d& mesh_transform,
                                                         float scale)
{
    destroy(physics);
    size = scale;
    c_bone_matrices model;
    for (size_t i = 0; i < skeleton.bones.size(); ++i)
        model[i] = skeleton.bones[i].bind;
    if (!parts.build(physics, skeleton, model, mesh_transform, owner,
                     {.scale = scale, .group = 0, .mask = 0, .is_root_driven = !g_is_server}))
        return nullptr;

    const auto find_link = [&](std::string_view name)
    { return std::ranges::find(parts.links, skeleton.find_bone_index(name), &c_ragdoll::link::bone); };
    const auto body = find_link("body"), head = find_link("head");
    if (body == parts.links.end() || head == parts.links.end())
    {
        destroy(physics);
        return nullptr;
    }
    body_capsule = body->body;
    head_capsule = head->body;
    for (size_t i = 0; i < tentacle_count; ++i)
    {
        for (auto link = find_link(std::string("leg_") + static_cast<char>('a' + i)); link != parts.links.end();
             link = std::ranges::find(parts.links, link - parts.links.begin(), &c_ragdoll::link::parent_link))
            tentacles[i].push_back(link->body);
    }
    return body_capsule;
}

void c_animal_ragdoll::destroy(mm_physics_scene& physics)
{
    parts.destroy(physics);
    body_capsule = head_capsule = nullptr;
    for (std::vector<mm_physics_scene_object_capsule*>& tentacle : tentacles)
        tentacle.clear();
}

void c_animal_ragdoll::update(mm_physics_scene& physics, const c_scene_ocean& ocean, c_animal_wake* wake, bool is_alive)
{
    const float lift = is_alive ? 0.15f : 0.05f; // m/s per tick
    for (const c_ragdoll::link& link : parts.links)
    {
        mm_physics_scene_object_capsule& capsule = *link.body;
        const mm_vec3d point = mat4d_get_translation(capsule.transform) + mm_vec3d{0, 0.25, 0};
        mm_vec3 current;
        const float height = static_cast<float>(point.y) - ocean.get_surface_height_and_velocity(point, current);
        const float submersion = get_submerged_share(height, capsule.radius);
        if (link.parent_link < 0)
            root_submersion = submersion;
        if (&capsule == head_capsule)
            head_submersion = submersion;

        // The drag of one tick must not reverse a light capsule's motion.
        const mm_vec3 drag = (current - capsule.linear_velocity) * min(capsule.mass / 2, 1.0f);
        physics.set_impulse(&capsule, (drag + mm_vec3{0, capsule.mass * lift, 0}) * (submersion * ticks_per_second), {},
                            true);
        const float damping = get_submerged_share(height - 1, 1.6f * capsule.radius);
        physics.set_damping(0.7f * damping + 0.05f, 0.93f * damping + 0.05f, &capsule);
        if (wake)
            wake->add_waterline(capsule, get_submerged_share(height, 2 * capsule.radius));
    }
    if (wake)
        wake->update(-head_capsule->linear_velocity.y / 0.1f);
}

// Tentacle forces are tuned for scale 1 and grow with the mass of the segments.
void c_animal_ragdoll::push_tip(mm_physics_scene& physics, mm_physics_scene_object_capsule& segment,
                                const mm_vec3& force)
{
    const mm_vec3 lever = get_axis(segment.transform, 1) * (-5 * size);
    const mm_vec3 scaled = force * (size * size);
    physics.set_impulse(&segment, scaled, lever, true);
    stroke_reaction += scaled;
    if (!g_is_dedicated_server)
    {
        const mm_vec3d tip = mat4d_get_translation(segment.transform) + vec3d_init_from_vec3(lever);
        segments.push_back({tip, tip + vec3d_init_from_vec3(scaled * 0.001f)});
    }
}

void c_animal_ragdoll::reach_for(mm_physics_scene& physics,
                                 const std::vector<mm_physics_scene_object_capsule*>& tentacle, const mm_vec3d& target)
{
    const mm_mat4d& body = body_capsule->transform;
    float index = 0;
    for (mm_physics_scene_object_capsule* const segment : tentacle)
    {
        const mm_vec3d& position = mat4d_get_translation(segment->transform);
        if (vec3_dot(get_offset(body * mm_vec3d{0, 5 * size, 0}, position), get_axis(body, 1)) < 0)
        {
            // Still behind the mouth: throw it forwards first.
            const mm_vec3 forwards = vec3_normalized(get_offset(body * mm_vec3d{0, -200 * size, 0}, position));
            push_tip(physics, *segment, forwards * (4500 * (1 - min(index / 12, 1.0f))));
        }
        else
        {
            // Near the target only the sideways part pulls, which curls the tentacle around it.
            const mm_vec3 to_target = get_offset(position, target), axis = get_axis(segment->transform, 1);
            const float directness = clamped((vec3_length(to_target) - 10) / 40, 0.0f, 1.0f);
            const mm_vec3 direction = to_target - axis * (vec3_dot(to_target, axis) * (1 - directness));
            push_tip(physics, *segment, vec3_normalized(direction) * (4500 * (1 - min(index * 0.125f, 1.0f))));
        }
        ++index;
    }
}

void c_animal_ragdoll::update_tentacles(mm_physics_scene& physics, uint32_t tick, const mm_vec3d& target)
{
    constexpr uint32_t stroke_ticks = 600;
    segments.clear();
    stroke_reaction = {};
    const float angle = static_cast<float>(tick % stroke_ticks) / stroke_ticks * 2 * pi;
    stroke = std::sin(angle + 0.4f * std::sin(angle));
    const mm_mat4d& body = body_capsule->transform;
    for (const std::vector<mm_physics_scene_object_capsule*>& tentacle : tentacles)
    {
        if (tentacle.empty())
            continue;
        mm_physics_scene_object_capsule& root = *tentacle[0];
        const mm_vec3d tip = root.transform * mm_vec3d{0, -5 * size, 0};
        if (tentacle_mode == e_tentacle_mode::attack)
            reach_for(physics, tentacle, target);
        else if (tentacle_mode == e_tentacle_mode::pursuit)
        {
            const mm_vec3 axis = get_axis(body, 1);
            const float stretch = vec3_dot(get_offset(body * mm_vec3d{0, -5 * size, 0}, tip), axis) / size;
            push_tip(physics, root, axis * (-4500 * clamped(stretch, -1.0f, 1.0f)));
        }
        else if (angle > 4)
        {
            const mm_vec3d center = body * mm_vec3d{0, (angle <= 5.5f ? 2.5 : 7.5) * size, 0};
            push_tip(physics, root, vec3_normalized(get_offset(center, tip)) * 15000);
        }
    }
}
