#include "world_objects/ropes/ropes.h"

#include <tuple>

#include <BulletSoftBody/btSoftBody.h>

#include "environment/expiring_records.h"
#include "foundation/io/archive.h"
#include "foundation/log.h"
#include "physics/joints/physics_rope.h"
#include "physics/library/conversion.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "serialisation/characters/item_data.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "world_objects/ropes/rope_mesh.h"

using c_rope_hook = c_scene_vehicle_component_rope_hook;

// ---- One rope ----

// Lengths come from scripts and files.
static float limit_rope_length(float length)
{
    constexpr float max_length = 100000;
    return clamped(length, 0.0f, max_length);
}

c_rope::c_rope() = default;
c_rope::~c_rope() = default;

void c_rope_anchor::serialize(mm_archive& archive)
{
    archive.serialize("vehicle_id", vehicle_id);
    archive.serialize("body_id", body_id);
    archive.serialize("voxel_pos", voxel_pos);
}

void c_rope::serialize(mm_archive& archive)
{
    archive.serialize("rope_type", rope_type);
    archive.serialize("auto_spool", auto_spool);
    archive.serialize("spool_slack", spool_slack);
    archive.serialize("rope_length", rope_length);
    archive.serialize("bounds", bounds);
    archive.serialize("color", color, {255, 255, 255, 255});
    archive.serialize("deferred_destroy_flag", deferred_destroy_flag);
    archive.serialize("is_winch", is_winch);
    archive.serialize("character_peer_id", character_peer_id);
    archive.serialize("anchor_a", anchor_a);
    archive.serialize("anchor_b", anchor_b);
    rope_length = limit_rope_length(rope_length);
    spool_slack = limit_rope_length(spool_slack);
}

void c_rope::create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_a, const mm_vec3& local_a,
                            mm_physics_scene_object& body_b, const mm_vec3& local_b, float length)
{
    constexpr int32_t inner_node_count = 14;
    constexpr float static_mass = 100000;
    constexpr float held_mass = 0.01f; // too light to pull on its ends
    const auto get_mass = [](const mm_physics_scene_object& body)
    { return body.mass < 0.0001f ? static_mass : body.mass; };
    const auto get_velocity = [](const mm_physics_scene_object& body, const mm_vec3d& point)
    { return body.get_point_velocity(vec3_init_from_vec3d(point - mat4d_get_translation(body.transform))); };

    // A rope much lighter than the bodies that it joins would stretch under their pull.
    const float mass = is_held()            ? held_mass
                       : &body_a == &body_b ? min_mass
                                            : max(min_mass, 0.1f * min(get_mass(body_a), get_mass(body_b)));
    const mm_vec3d from = body_a.transform * vec3d_init_from_vec3(local_a);
    const mm_vec3d to = body_b.transform * vec3d_init_from_vec3(local_b);
    rope_length = length;
    physics_rope = physics.create_rope(from, get_velocity(body_a, from), to, get_velocity(body_b, to), inner_node_count,
                                       mass, {{0, &body_a, local_a}, {inner_node_count + 1, &body_b, local_b}}, length);
    bounds = {vec3d_min(from, to), vec3d_max(from, to)};
}

void c_rope::update_bounds()
{
    const mm_vec3d& from = physics_rope->nodes[0].position;
    const mm_vec3d& to = physics_rope->nodes[physics_rope->nodes.count() - 1].position;
    bounds = {vec3d_min(from, to), vec3d_max(from, to)};
}

void c_rope::adopt_server_length(const c_rope_hook& hook_a, const c_rope_hook& hook_b)
{
    if (g_is_server || !(hook_a.is_winch() || hook_b.is_winch()))
        return;
    for (const float length : {hook_a.get_rope_length(), hook_b.get_rope_length()})
    {
        if (length <= 0 || length == rope_length)
            continue;
        rope_length = limit_rope_length(length);
        return;
    }
}

void c_rope::set_held_end_point(mm_physics_scene& physics, const mm_vec3& point, const mm_physics_scene_object& body)
{
    if (!physics_rope)
        return;
    physics.wait_for_step();
    for (mm_physics_rope_anchor& anchor : physics_rope->anchors)
    {
        if (anchor.object == &body)
            anchor.local_point = point;
    }
    btSoftBody::tAnchorArray& anchors = physics_rope->soft_body->m_anchors;
    for (int i = 0; i < anchors.size(); ++i)
    {
        if (anchors[i].m_body == body.body.get())
            anchors[i].m_local = to_bt_vector(point);
    }
}

e_rope_type get_rope_type_of_item(int32_t item)
{
    if (item == c_item_data::inventory_equipment_cable)
        return e_rope_type::cable;
    return item == c_item_data::inventory_equipment_hose ? e_rope_type::hose : e_rope_type::rope;
}

int32_t get_item_of_rope_type(e_rope_type type)
{
    switch (type)
    {
    case e_rope_type::rope:
        return c_item_data::inventory_equipment_rope;
    case e_rope_type::hose:
        return c_item_data::inventory_equipment_hose;
    case e_rope_type::cable:
        return c_item_data::inventory_equipment_cable;
    default:
        return c_item_data::inventory_none;
    }
}

// ---- Hooks ----

static e_rope_type get_hook_kind(const c_rope_hook& hook)
{
    return static_cast<e_rope_type>(hook.get_kind());
}

static bool hook_accepts(const c_rope_hook& hook, e_rope_type type)
{
    return hook.accepts(static_cast<uint32_t>(type));
}

static mm_physics_scene_object* get_hook_body(const c_rope_hook& hook)
{
    return hook.body->physics_object;
}

static mm_vec3d get_hook_world_point(const c_rope_hook& hook)
{
    return get_hook_body(hook)->transform * vec3d_init_from_vec3(hook.get_attach_point());
}

static float get_distance_limit(float length)
{
    return length != 0 ? length : c_rope::default_max_length;
}

// Returns the distance that the ends of a taut rope can't exceed. A rope that joined ends further apart would pull them
// together at hundreds of meters per second.
static double get_reach(const c_rope& rope)
{
    if (rope.pays_out())
        return max(rope.rope_length, c_rope::default_max_length);
    constexpr float stretch = 1.25f, slack = 2; // under the heaviest load, and while the rope follows its ends
    const float length = rope.auto_spool ? max(rope.rope_length, c_rope::default_max_length) : rope.rope_length;
    return get_distance_limit(length) * stretch + slack;
}

void c_scene_ropes::report_released_rope(const c_rope& rope, const mm_vec3d& from, const mm_vec3d& to)
{
    log_line("The rope between vehicles %u and %u is released: its ends are %.0f m apart.", rope.anchor_a.vehicle_id,
             rope.anchor_b.vehicle_id, vec3d_distance(from, to));
    has_unsent_ropes = true;
    released_ropes.push_back({rope.rope_type, {from, to}});
}

static c_rope_anchor make_rope_anchor(c_rope_hook& hook)
{
    return {hook.body->physics_user.id, hook.body->unique_id, hook.voxel_position, &hook};
}

static void attach_hook(c_rope_hook& hook, const c_rope& rope, c_rope_anchor& anchor)
{
    hook.is_snapped = false;
    hook.set_rope_length(rope.rope_length);
    anchor = make_rope_anchor(hook);
}

// ---- Creating ropes ----

c_scene_ropes::c_scene_ropes(const c_vehicle_local_container& container) : vehicles(container) {}

c_scene_ropes::~c_scene_ropes() = default;

bool c_scene_ropes::activate_rope(mm_physics_scene& physics, c_rope& rope, c_rope_hook& hook_a, c_rope_hook& hook_b)
{
    if (!get_hook_body(hook_a) || !get_hook_body(hook_b))
        return false;
    hook_a.link_to(hook_b);
    attach_hook(hook_a, rope, rope.anchor_a);
    attach_hook(hook_b, rope, rope.anchor_b);
    rope.script_pending = false;
    rope.is_winch = get_hook_kind(hook_a) == e_rope_type::winch || get_hook_kind(hook_b) == e_rope_type::winch;
    rope.create_physics(physics, *get_hook_body(hook_a), hook_a.get_attach_point(), *get_hook_body(hook_b),
                        hook_b.get_attach_point(), rope.rope_length);
    return true;
}

c_rope* c_scene_ropes::create_rope(mm_physics_scene& physics, c_rope_hook& hook_a, c_rope_hook& hook_b,
                                   e_rope_type type, float length, bool activate)
{
    if (&hook_a == &hook_b || !get_hook_body(hook_a) || !get_hook_body(hook_b))
        return nullptr;
    const mm_vec3d from = get_hook_world_point(hook_a), to = get_hook_world_point(hook_b);
    const float distance = static_cast<float>(vec3d_distance(from, to));
    if (!(distance <= get_distance_limit(length)))
        return nullptr;
    c_rope& rope = *(activate ? active : inactive).push_back(std::make_unique<c_rope>());
    rope.rope_type = type;
    rope.rope_length = limit_rope_length(max(length, distance));
    if (activate)
    {
        activate_rope(physics, rope, hook_a, hook_b);
        return &rope;
    }
    rope.anchor_a = make_rope_anchor(hook_a);
    rope.anchor_b = make_rope_anchor(hook_b);
    rope.anchor_a.hook = rope.anchor_b.hook = nullptr;
    rope.bounds = {vec3d_min(from, to), vec3d_max(from, to)};
    is_activation_due = true;
    return &rope;
}

c_rope& c_scene_ropes::add_pending_rope(uint32_t vehicle_a, const mm_vec3i& voxel_a, uint32_t vehicle_b,
                                        const mm_vec3i& voxel_b, e_rope_type type, float length)
{
    c_rope& rope = *inactive.push_back(std::make_unique<c_rope>());
    rope.rope_type = type;
    rope.rope_length = limit_rope_length(length);
    rope.anchor_a = {.vehicle_id = vehicle_a, .voxel_pos = voxel_a};
    rope.anchor_b = {.vehicle_id = vehicle_b, .voxel_pos = voxel_b};
    rope.script_pending = true;
    is_activation_due = true;
    return rope;
}

static void attach_rope_to_hand(mm_physics_scene& physics, c_rope& rope, c_rope_hook& hook, const c_rope_holder& holder,
                                float length)
{
    hook.reset();
    attach_hook(hook, rope, rope.anchor_a);
    rope.script_pending = false;
    rope.holding_character = holder.character_id;
    rope.character_peer_id = holder.peer_id;
    rope.create_physics(physics, *get_hook_body(hook), hook.get_attach_point(), *holder.body, {}, length);
}

c_rope* c_scene_ropes::create_held_rope(mm_physics_scene& physics, c_rope_hook& hook, const c_rope_holder& holder,
                                        e_rope_type type, float length)
{
    if (!get_hook_body(hook))
        return nullptr;
    const float distance =
        static_cast<float>(vec3d_distance(get_hook_world_point(hook), mat4d_get_translation(holder.body->transform)));
    if (!(distance <= get_distance_limit(length)))
        return nullptr;
    drop_held_rope(physics, holder.character_id);
    c_rope& rope = *active.push_back(std::make_unique<c_rope>());
    rope.rope_type = type;
    rope.rope_length = length;
    rope.auto_spool = length == 0;
    attach_rope_to_hand(physics, rope, hook, holder, max(length, distance));
    return &rope;
}

// Returns null if the vehicle is not ready, or has no rope hook at the anchor.
static c_rope_hook* find_anchor_hook(const c_vehicle_local_container& vehicles, const c_rope_anchor& anchor)
{
    const c_scene_vehicle* const vehicle = vehicles.find_vehicle(anchor.vehicle_id);
    if (!vehicle)
        return nullptr;
    // Bodies may overlap in the vehicle's grid. A script's anchor names no body.
    const c_scene_vehicle_body* const body = vehicle->find_body_by_id(anchor.body_id);
    c_scene_vehicle_component_base* component = body ? body->find_component_at_voxel(anchor.voxel_pos) : nullptr;
    if (!component)
        component = vehicle->find_component_at_voxel(anchor.voxel_pos);
    return component ? component->as_rope_hook() : nullptr;
}

c_rope* c_scene_ropes::attach_held_rope(mm_physics_scene& physics, const c_rope_holder& holder)
{
    for (uint32_t i = 0; i < inactive.size(); ++i)
    {
        c_rope& rope = *inactive[i];
        if (!rope.is_held() || rope.character_peer_id != holder.peer_id)
            continue;
        c_rope_hook* const hook = find_anchor_hook(vehicles, rope.anchor_a);
        if (!hook || !get_hook_body(*hook))
            continue;
        attach_rope_to_hand(physics, rope, *hook, holder, rope.rope_length);
        return active.push_back(inactive.take_at(i)).get();
    }
    return nullptr;
}

bool c_scene_ropes::can_connect_hooks(e_rope_type type, const c_rope_hook* hook_a, const c_rope_hook* hook_b,
                                      float max_length, bool& too_far) const
{
    too_far = false;
    if (!hook_a || !hook_b || !get_hook_body(*hook_a) || !get_hook_body(*hook_b))
        return false;
    too_far =
        vec3d_distance(get_hook_world_point(*hook_a), get_hook_world_point(*hook_b)) > get_distance_limit(max_length);
    if (too_far || hook_a == hook_b || !hook_accepts(*hook_a, type) || !hook_accepts(*hook_b, type))
        return false;
    if (are_joined(*hook_a, *hook_b))
        return false;
    const bool are_plain = get_hook_kind(*hook_a) == e_rope_type::rope && get_hook_kind(*hook_b) == e_rope_type::rope;
    return are_plain || !find_rope_attached_to(*hook_b);
}

bool c_scene_ropes::can_connect_hook_to_character(e_rope_type type, const mm_physics_scene_object& character_body,
                                                  const c_rope_hook* hook, float max_length, bool& too_far) const
{
    too_far = false;
    if (!hook || !get_hook_body(*hook))
        return false;
    too_far = vec3d_distance(get_hook_world_point(*hook), mat4d_get_translation(character_body.transform)) >
              get_distance_limit(max_length);
    return !too_far && hook_accepts(*hook, type) &&
           (get_hook_kind(*hook) == e_rope_type::rope || !find_rope_attached_to(*hook));
}

// ---- Finding and removing ----

bool c_scene_ropes::are_joined(const c_rope_hook& hook_a, const c_rope_hook& hook_b) const
{
    return std::ranges::any_of(active,
                               [&](const std::unique_ptr<c_rope>& rope)
                               {
                                   const c_rope_hook* const from = rope->anchor_a.hook;
                                   const c_rope_hook* const to = rope->anchor_b.hook;
                                   return (from == &hook_a && to == &hook_b) || (from == &hook_b && to == &hook_a);
                               });
}

c_rope* c_scene_ropes::find_rope_attached_to(const c_rope_hook& hook) const
{
    for (const std::unique_ptr<c_rope>& rope : active)
    {
        if (rope->anchor_a.hook == &hook || rope->anchor_b.hook == &hook)
            return rope.get();
    }
    return nullptr;
}

c_rope* c_scene_ropes::find_rope_to_untie(const c_rope_hook& hook) const
{
    // The order of the list depends on when each process has loaded the vehicles.
    c_rope* found = nullptr;
    std::tuple<uint32_t, int32_t, int32_t, int32_t> lowest;
    for (const std::unique_ptr<c_rope>& rope : active)
    {
        if (rope->is_held() || (rope->anchor_a.hook != &hook && rope->anchor_b.hook != &hook))
            continue;
        const c_rope_anchor& other = rope->anchor_a.hook == &hook ? rope->anchor_b : rope->anchor_a;
        const std::tuple key(other.vehicle_id, other.voxel_pos.x, other.voxel_pos.y, other.voxel_pos.z);
        if (found && key >= lowest)
            continue;
        found = rope.get();
        lowest = key;
    }
    return found;
}

c_rope* c_scene_ropes::find_held_rope(uint32_t character_id) const
{
    for (const std::unique_ptr<c_rope>& rope : active)
    {
        if (rope->is_held() && rope->holding_character == character_id)
            return rope.get();
    }
    return nullptr;
}

void c_scene_ropes::release_rope(mm_physics_scene& physics, c_rope& rope)
{
    if (rope.physics_rope)
        physics.destroy_rope(std::exchange(rope.physics_rope, nullptr));
    rope.mesh.reset();
    rope.holding_character = 0;
    for (c_rope_anchor* const anchor : {&rope.anchor_a, &rope.anchor_b})
    {
        if (anchor->hook)
            std::exchange(anchor->hook, nullptr)->reset();
    }
}

template <class predicate> void c_scene_ropes::destroy_ropes_if(mm_physics_scene& physics, predicate matches)
{
    const auto release_if_matching = [&](const std::unique_ptr<c_rope>& rope)
    {
        if (!matches(*rope))
            return false;
        release_rope(physics, *rope);
        return true;
    };
    remove_ended(inactive, release_if_matching);
    remove_ended(active, release_if_matching);
}

void c_scene_ropes::destroy_rope(mm_physics_scene& physics, const c_rope& rope)
{
    destroy_ropes_if(physics, [target = &rope](const c_rope& candidate) { return &candidate == target; });
}

void c_scene_ropes::drop_held_rope(mm_physics_scene& physics, uint32_t character_id)
{
    if (const c_rope* const rope = find_held_rope(character_id))
        destroy_rope(physics, *rope);
}

void c_scene_ropes::drop_waiting_held_rope(uint16_t peer_id)
{
    remove_ended(inactive, [&](const std::unique_ptr<c_rope>& rope)
                 { return rope->is_held() && rope->character_peer_id == peer_id; });
}

void c_scene_ropes::drop_saved_held_ropes()
{
    remove_ended(inactive, [](const std::unique_ptr<c_rope>& rope) { return rope->is_held(); });
}

// ---- Vehicles ----

bool c_scene_ropes::has_inactive_rope_between(const c_rope_hook& hook_a, const c_rope_hook& hook_b) const
{
    const auto is_at = [](const c_rope_anchor& anchor, const c_rope_hook& hook)
    { return anchor.vehicle_id == hook.body->physics_user.id && anchor.voxel_pos == hook.voxel_position; };
    return std::any_of(inactive.begin(), inactive.end(),
                       [&](const std::unique_ptr<c_rope>& rope)
                       {
                           return (is_at(rope->anchor_a, hook_a) && is_at(rope->anchor_b, hook_b)) ||
                                  (is_at(rope->anchor_a, hook_b) && is_at(rope->anchor_b, hook_a));
                       });
}

void c_scene_ropes::create_vehicle_link_ropes(mm_physics_scene& physics, uint32_t vehicle_id, c_scene_vehicle& vehicle)
{
    const uint32_t count = inactive.size();
    destroy_ropes_if(physics, [&](const c_rope& rope) { return rope.has_end_on(vehicle_id) && !rope.script_pending; });
    has_unsent_ropes |= inactive.size() != count; // clients that were sent these ropes keep them
    const auto get_hook = [&](const mm_vec3i& voxel)
    {
        c_scene_vehicle_component_base* const component = vehicle.find_component_at_voxel(voxel);
        return component ? component->as_rope_hook() : nullptr;
    };
    for (const c_vehicle_logic_node_link& link : vehicle.logic_node_links)
    {
        if (link.type != e_logic_node_type::rope)
            continue;
        c_rope_hook* const hook_a = get_hook(link.voxel_pos_0);
        c_rope_hook* const hook_b = get_hook(link.voxel_pos_1);
        if (!hook_a || !hook_b || has_inactive_rope_between(*hook_a, *hook_b))
            continue;
        e_rope_type type = get_hook_kind(get_hook_kind(*hook_b) == e_rope_type::winch ? *hook_a : *hook_b);
        if (type == e_rope_type::winch)
            type = e_rope_type::rope;
        create_rope(physics, *hook_a, *hook_b, type, 0, /*activate*/ false);
    }
}

void c_scene_ropes::activate_vehicle_ropes(uint32_t vehicle_id)
{
    for (const std::unique_ptr<c_rope>& rope : inactive)
        is_activation_due |= rope->has_end_on(vehicle_id);
}

void c_scene_ropes::activate_waiting_ropes(mm_physics_scene& physics)
{
    constexpr uint32_t max_activations = 50; // per update; thousands at once would stop the game for seconds
    uint32_t activations = 0;
    const auto lacks_hook = [&](const c_rope_anchor& anchor, const c_rope_hook* hook)
    { return !hook && vehicles.find_vehicle(anchor.vehicle_id); };
    const auto is_resting = [&](const c_rope_anchor& anchor)
    {
        const c_scene_vehicle* const vehicle = vehicles.find_vehicle(anchor.vehicle_id);
        return vehicle && vehicle->is_switched_off;
    };
    for (uint32_t i = 0; i < inactive.size();)
    {
        c_rope& rope = *inactive[i];
        if (is_resting(rope.anchor_a) || is_resting(rope.anchor_b))
        {
            ++i;
            continue;
        }
        c_rope_hook* const hook_a = find_anchor_hook(vehicles, rope.anchor_a);
        c_rope_hook* const hook_b = find_anchor_hook(vehicles, rope.anchor_b);
        if (lacks_hook(rope.anchor_a, hook_a) || lacks_hook(rope.anchor_b, hook_b) || (hook_a && hook_a == hook_b))
            inactive.remove_at(i);
        else if (hook_a && hook_b && !rope.deferred_destroy_flag && get_hook_body(*hook_a) && get_hook_body(*hook_b))
        {
            rope.adopt_server_length(*hook_a, *hook_b);
            const mm_vec3d from = get_hook_world_point(*hook_a), to = get_hook_world_point(*hook_b);
            const double distance = vec3d_distance(from, to);
            const bool is_in_reach = distance <= get_reach(rope);
            if (is_in_reach)
            {
                if (rope.rope_length == 0) // a script's rope that just fits
                    rope.rope_length = static_cast<float>(distance);
                activate_rope(physics, rope, *hook_a, *hook_b);
                active.push_back(inactive.take_at(i));
                if (++activations == max_activations)
                    return static_cast<void>(is_activation_due = true);
            }
            else if (g_is_server)
            {
                report_released_rope(rope, from, to);
                inactive.remove_at(i);
            }
            else // the client's copies of the vehicles may still be on their way
            {
                is_activation_due = true;
                ++i;
            }
        }
        else
            ++i;
    }
}

bool c_scene_ropes::release_if_out_of_reach(mm_physics_scene& physics, c_rope& rope)
{
    if (!g_is_server || rope.is_held() || !rope.physics_rope || rope.physics_rope->get_anchor_count() != 2)
        return false;
    mm_vec3d from, to;
    rope.physics_rope->get_anchor_position(from, 0);
    rope.physics_rope->get_anchor_position(to, 1);
    if (vec3d_distance(from, to) <= get_reach(rope))
        return false;
    report_released_rope(rope, from, to);
    release_rope(physics, rope);
    return true;
}

void c_scene_ropes::deactivate_rope(mm_physics_scene& physics, uint32_t active_index)
{
    release_rope(physics, *inactive.push_back(active.take_at(active_index)));
}

void c_scene_ropes::deactivate_vehicle_ropes(mm_physics_scene& physics, uint32_t vehicle_id)
{
    destroy_ropes_if(physics, [&](const c_rope& rope) { return rope.is_held() && rope.has_end_on(vehicle_id); });
    for (uint32_t i = 0; i < active.size();)
    {
        if (active[i]->has_end_on(vehicle_id))
            deactivate_rope(physics, i);
        else
            ++i;
    }
}

void c_scene_ropes::destroy_vehicle_ropes(mm_physics_scene& physics, uint32_t vehicle_id)
{
    const uint32_t count = active.size() + inactive.size();
    destroy_ropes_if(physics, [&](const c_rope& rope) { return rope.has_end_on(vehicle_id); });
    has_unsent_ropes |= active.size() + inactive.size() != count; // clients kept them when the vehicle was unloaded
}

void c_scene_ropes::remove_external_ropes_of_vehicle(mm_physics_scene& physics, uint32_t vehicle_id)
{
    destroy_ropes_if(physics,
                     [&](const c_rope& rope) { return rope.has_end_on(vehicle_id) && !rope.is_within_one_vehicle(); });
}

void c_scene_ropes::release_vehicle_ropes_for_move(mm_physics_scene& physics, uint32_t vehicle_id)
{
    const uint32_t count = active.size() + inactive.size();
    destroy_ropes_if(physics, [&](const c_rope& rope)
                     { return !rope.script_pending && rope.has_end_on(vehicle_id) && !rope.is_within_one_vehicle(); });
    // The clients would tie them again when the vehicle is back.
    has_unsent_ropes |= active.size() + inactive.size() != count;
    deactivate_vehicle_ropes(physics, vehicle_id);
    activate_vehicle_ropes(vehicle_id);
}

bool c_scene_ropes::get_vehicle_rope_bounds(mm_aabb& bounds, uint32_t vehicle_id) const
{
    bool is_found = false;
    for (const mm_ring_queue<std::unique_ptr<c_rope>>* const list : {&inactive, &active})
    {
        for (const std::unique_ptr<c_rope>& rope : *list)
        {
            // A script's pending rope has no bounds yet.
            if (!rope->has_end_on(vehicle_id) || rope->is_within_one_vehicle() || rope->script_pending)
                continue;
            bounds = is_found
                         ? mm_aabb{vec3d_min(bounds.min, rope->bounds.min), vec3d_max(bounds.max, rope->bounds.max)}
                         : rope->bounds;
            is_found = true;
        }
    }
    return is_found;
}

void c_scene_ropes::read_all(mm_physics_scene& physics, mm_archive& archive)
{
    while (!active.empty())
        deactivate_rope(physics, active.size() - 1);
    serialize(archive);
    // A vehicle that is still loading here must not destroy them in its first spawn.
    for (const std::unique_ptr<c_rope>& rope : inactive)
        rope->script_pending = true;
}

void c_scene_ropes::serialize(mm_archive& archive)
{
    if (!archive.is_writing())
    {
        mm_assert(active.empty());
        inactive.clear();
        is_activation_due = true;
    }
    for (const auto& [name, list] : {std::pair("inactive_ropes", &inactive), {"active_ropes", &active}})
    {
        archive.serialize_items(name, "r", list->size(),
                                [&, list = list](uint32_t i)
                                {
                                    if (archive.is_writing())
                                        return (*list)[i]->serialize(archive);
                                    c_rope& rope = *inactive.push_back(std::make_unique<c_rope>());
                                    rope.serialize(archive);
                                    rope.script_pending = rope.bounds == mm_aabb(); // it has never been active
                                });
    }
}
