// The per-tick update of ropes: snapping, buoyancy, spooling and winches.
#include <algorithm>

#include "environment/ocean/water_query.h"
#include "foundation/math/values.h"
#include "physics/joints/physics_rope.h"
#include "physics/physics_scene.h"
#include "platform/role.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "world_objects/ropes/rope_mesh.h"
#include "world_objects/ropes/ropes.h"

// Consumes the hooks' snap flags. Returns true if the rope has snapped.
static bool check_rope_snapped(const c_rope& rope)
{
    c_scene_vehicle_component_rope_hook* const hooks[] = {rope.anchor_a.hook, rope.anchor_b.hook};
    if (std::ranges::none_of(hooks, [](const auto* hook) { return hook && hook->is_snapped; }))
        return false;
    for (c_scene_vehicle_component_rope_hook* const hook : hooks)
    {
        if (!hook)
            continue;
        hook->play_snap_sound();
        hook->is_snapped = false;
    }
    return true;
}

// Returns true if the holder's body has left the physics world.
static bool has_lost_holder(const c_rope& rope)
{
    return rope.is_held() && !rope.physics_rope->anchors[1].object;
}

// Returns the node's depth below the water in meters, limited to 0 to 1.
static float get_node_submersion(const c_scene_ocean& ocean, const mm_ring_queue<const c_vehicle_hull*>& hulls,
                                 const mm_physics_rope& rope, uint32_t node)
{
    const mm_vec3d& position = rope.nodes[node].position;
    return clamped(static_cast<float>(get_water_at(position, ocean, hulls).level - position.y), 0.0f, 1.0f);
}

static void apply_rope_buoyancy(mm_physics_rope& rope, mm_physics_scene& physics, const c_scene_ocean& ocean,
                                const mm_ring_queue<const c_vehicle_hull*>& hulls)
{
    const uint32_t count = rope.nodes.count();
    const auto is_wet = [&](uint32_t node) { return get_node_submersion(ocean, hulls, rope, node) > 0; };
    if (!is_wet(0) && !is_wet(count - 1))
        return;
    const mm_vec3 lift = {0, 166.66669f * min(rope.mass / c_rope::min_mass, 1.0f) / static_cast<float>(count), 0};
    for (uint32_t node = 1; node + 1 < count; ++node)
    {
        if (is_wet(node))
            physics.set_object_rope_node_impulse(&rope, static_cast<int32_t>(node), lift);
    }
}

static void update_rope_mesh(c_rope& rope, c_resource_manager_deferred& resources)
{
    static constexpr struct
    {
        mm_color8 color;
        float width;
    } appearances[] = {{{0x54, 0x54, 0x54, 0xFF}, 0.02f},
                       {{0xCC, 0x27, 0x27, 0xFF}, 0.035f},
                       {{0x30, 0x84, 0xAA, 0xFF}, 0.03f},
                       {{0x20, 0x20, 0x20, 0xFF}, 0.1f},
                       {{0x20, 0x20, 0x20, 0xFF}, 0.02f}}; // unknown types
    const auto& appearance = appearances[min(static_cast<size_t>(rope.rope_type), std::size(appearances) - 1)];
    rope.color = appearance.color;
    if (!rope.mesh)
        rope.mesh = std::make_unique<c_rope_mesh>();
    rope.mesh->build(*rope.physics_rope, appearance.color, appearance.width);
    rope.mesh->upload(resources);
}

static void update_rope_winches(c_rope& rope)
{
    constexpr float min_length = 0.1f;
    const float max_length = rope.anchor_a.hook->get_cable_length() + rope.anchor_b.hook->get_cable_length();
    float requested = rope.rope_length;
    for (c_scene_vehicle_component_rope_hook* const hook : {rope.anchor_a.hook, rope.anchor_b.hook})
    {
        const float step = hook->length_step * hook->speed;
        requested += step * static_cast<float>(hook->winch_down_command - hook->winch_up_command);
        hook->is_running = false;
        if (rope.rope_length > max_length)
            rope.rope_length -= std::abs(step);
        else if (requested != rope.rope_length && requested > min_length && requested < max_length)
        {
            hook->is_running = true;
            rope.rope_length = requested;
        }
        hook->update_winch_sound(hook->is_running);
    }
}

// Lengthens a hose or cable. Clients do so until the server takes it off.
static void pay_out(c_rope& rope, float length)
{
    const float longest = g_is_server ? c_rope::default_max_length : length;
    rope.rope_length = max(rope.rope_length, min(length, longest));
}

void c_scene_ropes::update(mm_physics_scene& physics, const c_scene_ocean& ocean,
                           const mm_ring_queue<const c_vehicle_hull*>& hulls)
{
    for (uint32_t i = inactive.size(); i-- > 0;)
    {
        if (inactive[i]->deferred_destroy_flag)
            inactive.remove_at(i);
    }
    if (std::exchange(is_activation_due, false))
        activate_waiting_ropes(physics);

    for (uint32_t i = 0; i < active.size();)
    {
        c_rope& rope = *active[i];
        const bool has_snapped = check_rope_snapped(rope);
        if (rope.deferred_destroy_flag || has_snapped || has_lost_holder(rope))
        {
            if (has_snapped && g_is_server)
                for (const c_rope_anchor* const anchor : {&rope.anchor_a, &rope.anchor_b})
                    vehicles_of_snapped_ropes.push_back(anchor->vehicle_id);
            release_rope(physics, rope);
            active.remove_at(i);
            continue;
        }
        if (release_if_out_of_reach(physics, rope))
        {
            active.remove_at(i);
            continue;
        }
        ++i;
        apply_rope_buoyancy(*rope.physics_rope, physics, ocean, hulls);
        if (resources)
            update_rope_mesh(rope, *resources);
        const float previous_distance = rope.get_distance();
        rope.update_bounds();
        const float distance = rope.get_distance();
        if (rope.auto_spool)
            rope.rope_length +=
                (min(distance + rope.spool_slack, c_rope::default_max_length) - rope.rope_length) * 0.6f;
        if (rope.pays_out())
            pay_out(rope, distance + 2 * (distance - previous_distance)); // enough for the next tick
        if (rope.is_winch && rope.anchor_a.hook && rope.anchor_b.hook)
        {
            rope.adopt_server_length(*rope.anchor_a.hook, *rope.anchor_b.hook);
            update_rope_winches(rope);
        }
        physics.set_object_rope_rest_length(rope.rope_length, rope.physics_rope);
        for (c_scene_vehicle_component_rope_hook* const hook : {rope.anchor_a.hook, rope.anchor_b.hook})
        {
            if (hook)
                hook->set_rope_length(rope.rope_length);
        }
    }
}
