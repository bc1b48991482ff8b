// Loading a vehicle: validation, joints, groups, masses and networks. None of it touches the world.
#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/propulsion/joints/multibody.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

namespace
{
// Answers find_component_at_voxel in one lookup, however many bodies the vehicle has.
class vehicle_voxel_index
{
public:
    explicit vehicle_voxel_index(const c_scene_vehicle& vehicle) : vehicle(vehicle)
    {
        constexpr uint32_t max_searched_bodies = 8;
        if (vehicle.bodies.size() <= max_searched_bodies)
            return;
        for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
            body->voxel_map.for_each(
                [&](const mm_vec3i& voxel, const c_vehicle_voxel_entry& entry)
                {
                    if (!merged.find(voxel))
                        merged.insert(voxel, entry.component);
                });
    }

    c_scene_vehicle_component_base* find(const mm_vec3i& voxel) const
    {
        if (merged.empty())
            return vehicle.find_component_at_voxel(voxel);
        c_scene_vehicle_component_base* const* found =
            c_scene_vehicle_body::is_in_grid(voxel) ? merged.find(voxel) : nullptr;
        return found ? *found : nullptr;
    }

private:
    const c_scene_vehicle& vehicle;
    mm_octree<c_scene_vehicle_component_base*> merged;
};

// Drops the components that reach into another body. Components of a single voxel stay.
void remove_overlapping_components(const c_scene_vehicle& vehicle, c_component_count_list& rejected)
{
    struct placed_body
    {
        c_scene_vehicle_body* body = nullptr;
        mm_vec3d position;
        mm_vec3i lowest, highest; // voxels
    };
    std::vector<placed_body> bodies;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
    {
        placed_body& placed = bodies.emplace_back();
        placed.body = body.get();
        placed.position = vec3d_init_from_vec3(body->local_transform.columns[3].xyz);
        body->voxel_map.get_bounds(placed.lowest, placed.highest);
    }

    // There can be a thousand bodies and a third of a million components, so most pairs must be ruled out quickly.
    std::vector<mm_vec3i> offsets;
    const auto reaches_into_another = [&](const placed_body& own, const c_scene_vehicle_component_base& component)
    {
        offsets.clear();
        mm_vec3i lowest, highest; // include the component's origin, which is harmless
        for (const c_vehicle_component_voxel& voxel : component.get_voxels())
        {
            const mm_vec3i& offset = offsets.emplace_back(component.rotation * voxel.position);
            for (uint32_t axis = 0; axis < 3; ++axis)
            {
                lowest[axis] = min(lowest[axis], offset[axis]);
                highest[axis] = max(highest[axis], offset[axis]);
            }
        }
        const mm_vec3d place = mat4d_init_from_mat4(own.body->local_transform) *
                               vec3d_init_from_vec3(voxel_to_position(component.voxel_position));
        for (const placed_body& other : bodies)
        {
            const mm_vec3i origin = position_to_voxel(place - other.position);
            bool is_near = other.body != own.body;
            for (uint32_t axis = 0; is_near && axis < 3; ++axis)
                is_near = origin[axis] + lowest[axis] <= other.highest[axis] &&
                          origin[axis] + highest[axis] >= other.lowest[axis];
            if (is_near && std::ranges::any_of(offsets, [&](const mm_vec3i& offset)
                                               { return other.body->find_component_at_voxel(origin + offset); }))
                return true;
        }
        return false;
    };
    for (const placed_body& own : bodies)
        own.body->remove_components_if(
            [&](c_scene_vehicle_component_base& component)
            {
                const bool is_removed = component.get_voxels().size() > 1 && reaches_into_another(own, component);
                if (is_removed)
                    rejected.add(component.get_name(), 1);
                return is_removed;
            });
}

// A definition may have moved the node at one end of a link. Moves that end to the first matching node, and returns
// false if there is none.
bool repair_link(const vehicle_voxel_index& index, c_vehicle_logic_node_link& link)
{
    c_scene_vehicle_component_base* const components[] = {index.find(link.voxel_pos_0), index.find(link.voxel_pos_1)};
    if (!components[0] || !components[1])
        return false;
    const c_logic_node_definition* const nodes[] = {
        components[0]->find_logic_node_at(components[0]->to_definition_voxel(link.voxel_pos_0)),
        components[1]->find_logic_node_at(components[1]->to_definition_voxel(link.voxel_pos_1))};
    if (nodes[0] && nodes[1])
        return true;
    if (!nodes[0] && !nodes[1])
        return false;

    const uint32_t lost = nodes[0] ? 1 : 0;
    const c_logic_node_definition& kept = *nodes[1 - lost];
    const e_logic_node_mode mode =
        kept.mode == e_logic_node_mode::input ? e_logic_node_mode::output : e_logic_node_mode::input;
    const c_logic_node_definition* const found = components[lost]->find_logic_node(0, mode, kept.type);
    if (!found || (components[0] == components[1] && found == &kept))
        return false;
    (lost ? link.voxel_pos_1 : link.voxel_pos_0) = components[lost]->to_body_voxel(found->position);
    return true;
}

// Returns the sets of body indices that joints connect, ordered by their first body.
std::vector<std::vector<uint32_t>> find_joined_bodies(const c_scene_vehicle& vehicle, bool through_winches)
{
    std::vector<std::vector<uint32_t>> groups;
    std::vector<bool> is_grouped(vehicle.bodies.size());
    for (uint32_t first = 0; first < vehicle.bodies.size(); ++first)
    {
        if (is_grouped[first])
            continue;
        is_grouped[first] = true;
        std::vector<uint32_t>& group = groups.emplace_back(1, first);
        for (size_t i = 0; i < group.size(); ++i)
            for (c_scene_vehicle_component_dynamic_base* component : vehicle.bodies[group[i]]->dynamic_components)
            {
                c_scene_vehicle_component_dynamic_base* const other = component->other_half;
                if (!other || (!through_winches && (component->as_winch() || other->as_winch())))
                    continue;
                if (const uint32_t index = other->body->get_index(); !is_grouped[index])
                {
                    is_grouped[index] = true;
                    group.push_back(index);
                }
            }
    }
    return groups;
}

// Returns whether the two halves of a joint slide along each other.
bool is_slider(c_scene_vehicle_component_dynamic_base& half, c_scene_vehicle_component_dynamic_base& other_half)
{
    const c_scene_vehicle_component_multibody *const a = half.as_multibody(), *const b = other_half.as_multibody();
    return a && b && (a->is_slider() || b->is_slider()); // only the primary half's definition has the type
}

// Returns whether the body is, or can come, between two others or two sliders that press on it through joints.
bool passes_torque_on(const c_scene_vehicle_body& body)
{
    const c_scene_vehicle_body* neighbor = nullptr;
    bool has_more = false;
    for (c_scene_vehicle_component_dynamic_base* component : body.dynamic_components)
    {
        c_scene_vehicle_component_dynamic_base* const other = component->other_half;
        if (component->as_magall() || component->as_connector() || component->as_door_dock())
            has_more = true;
        else if (other && !component->as_winch() && !other->as_winch())
        {
            has_more |= neighbor && (other->body != neighbor || is_slider(*component, *other));
            neighbor = other->body;
        }
    }
    return neighbor && has_more;
}

// Joints are only stable between bodies of similar mass. Makes light bodies heavier at the expense of the others, and
// adjusts each one's gravity so that it keeps its weight.
void balance_cluster(const c_scene_vehicle& vehicle, const std::vector<uint32_t>& cluster)
{
    struct part
    {
        float* mass;
        float* gravity;
        float min_share; // of the heaviest part's mass
    };
    std::vector<part> parts;
    for (const uint32_t index : cluster)
    {
        c_scene_vehicle_body& body = *vehicle.bodies[index];
        body.physics_mass = 0;
        if (!body.is_static)
        {
            body.compute_centre_of_mass(body.physics_mass);
            parts.push_back({&body.physics_mass, &body.gravity, 1 / 40.0f});
        }
        for (c_scene_vehicle_component_dynamic_base* component : body.dynamic_components)
            if (component->has_vehicle_link())
                parts.push_back({component->get_vehicle_link_value(), component->get_vehicle_link_state(), 1 / 120.0f});
    }

    float heaviest = 0;
    float sum = 0;
    for (const part& part : parts)
    {
        heaviest = max(heaviest, *part.mass);
        sum += *part.mass;
    }
    float raised_sum = 0;
    for (const part& part : parts)
        raised_sum += max(*part.mass, heaviest * part.min_share);

    float total = 0;
    for (const part& part : parts)
    {
        // Bullet would take a body of mass 0 for a static one.
        const float balanced = sum > 0 ? max(*part.mass, heaviest * part.min_share) * (sum / raised_sum) : 1;
        *part.gravity = *part.mass / balanced * 10;
        *part.mass = balanced;
        total += balanced;
    }
    for (const uint32_t index : cluster)
    {
        c_scene_vehicle_body& body = *vehicle.bodies[index];
        // Without this, the joints of a small body would yield to the torque.
        body.min_inertia = passes_torque_on(body) ? total * voxel_size * voxel_size : 0;
    }
}

uint32_t count_components(const c_scene_vehicle& vehicle)
{
    uint32_t count = 0;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        count += body->components.size();
    return count;
}

// A design that was stored in the world holds the inputs' last values. A vehicle that starts as new would act on them
// in its first tick, and ignite a rocket that was launched before.
void reset_linked_inputs(const c_scene_vehicle& vehicle)
{
    for (const c_vehicle_logic_node_link& link : vehicle.logic_node_links)
        if (c_vehicle_logic_slot* const input = link.slot_1 ? link.slot_1->as_logic_slot() : nullptr)
            input->reset_value();
}

constexpr uint32_t vehicle_file_flags =
    1 << c_vehicle_serialize_context::design | 1 << c_vehicle_serialize_context::running;
} // namespace

bool c_scene_vehicle::load(const c_vehicle_serialize_context& context, const mm_buffer& source, e_archive_format format)
{
    source_size = source.size;
    load_failed = !read(context, source, format);
    if (load_failed)
        return false;
    is_static |= force_static;
    // A world saves only components that fit. If one no longer does, its definition has changed, and may change back.
    const bool has_misfits = std::ranges::any_of(bodies, [](const auto& body) { return body->has_misfits; });
    const uint32_t read_count = count_components(*this);
    drop_invalid_parts();
    if (is_new_design)
        unmatched_links.clear();
    else
        is_incomplete |= has_misfits || count_components(*this) != read_count;
    load_failed = bodies.empty();
    if (load_failed)
        return false;

    compute_body_groups();
    if (is_drawn)
        for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
            body->build_chunk_meshes(false);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        body->build_after_load(vehicle_id);

    pair_body_connectors();
    link_multibody_anchors();
    balance_body_masses();
    rebuild_link_islands();
    if (!context.has_flag(context.running))
        reset_linked_inputs(*this);

    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        build_slot_networks(*body, fluid_islands, torque_islands);
        body->apply_spawn_fill();
        body->link_couplings();
        body->build_engine_islands();
        body->build_steam_islands();
        body->build_rocket_fuel();
        body->build_train_groups();
    }

    mm_aabb bounds;
    get_voxel_bounds(bounds);
    voxel_min = position_to_voxel(bounds.min * double{voxel_size});
    voxel_max = position_to_voxel(bounds.max * double{voxel_size});
    return true;
}

bool c_scene_vehicle::load_from_file(mm_file_system& files, const mm_string& path, mm_file_root root,
                                     c_vehicle_component_definition_library& library, c_component_count_list& rejected)
{
    clear();
    mm_string text;
    const bool is_read =
        root == mm_file_root::user ? files.read_user_text_file(path, text) : !files.read_text_file(root, path, text);
    if (!is_read || !read({.library = &library, .flags = vehicle_file_flags}, mm_buffer(text.data(), text.length()),
                          e_archive_format::xml))
    {
        clear();
        return false;
    }
    validate_after_load(rejected);
    unmatched_links.clear();
    if (root != mm_file_root::user)
        for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
            for (const component_with_count& entry : std::exchange(body->rejected_components.entries, {}))
                rejected.add(entry.name, entry.count);
    link_multibody_parts();
    return true;
}

void c_scene_vehicle::load_for_editing(c_resource_manager_deferred* resources,
                                       c_vehicle_component_definition_library& library, const mm_buffer& text)
{
    clear();
    if (!text.empty() && !read({.library = &library, .flags = vehicle_file_flags}, text, e_archive_format::xml))
        clear();
    drop_invalid_parts();
    unmatched_links.clear();

    const c_vehicle_component_definition* const block = library.find_definition("01_block");
    if (bodies.empty() && block)
    {
        c_scene_vehicle_body& body = add_body(++next_body_id);
        std::unique_ptr<c_scene_vehicle_component_base> component =
            create_vehicle_component(*block, {{}, &body}, body.unique_id);
        add_component(library, component);
    }
    update_body_bounds();
    if (resources)
        rebuild_geometry(*resources, true);
}

void c_scene_vehicle::drop_invalid_parts()
{
    c_component_count_list rejected;
    validate_after_load(rejected);
    link_multibody_parts();
    remove_empty_bodies();
    for (const component_with_count& entry : rejected.entries)
        if (!bodies.empty())
            bodies[0]->rejected_components.add(entry.name, entry.count);
}

void c_scene_vehicle::clear()
{
    mm_assert(!services);
    plain_text.reset();
    registries = {};
    train_components.clear();
    engine_islands.clear();
    manifold_islands.clear();
    coal_islands.clear();
    steam_piston_islands.clear();
    rocket_fuel.clear();
    logic_wires.clear();
    logic_node_links.clear();
    unmatched_links.clear();
    fluid_islands.clear();
    torque_islands.clear();
    electric_islands.clear();
    rope_islands.clear();
    bodies.clear();
    authors.clear();
    description = "";
    editor_placement_offset = {};
    load_failed = is_incomplete = false;
}

void c_scene_vehicle::validate_after_load(c_component_count_list& rejected)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        mm_mat4d place = make_rigid_transform(mat4d_init_from_mat4(body->initial_local_transform));
        mat4d_get_translation(place) = limit_position(mat4d_get_translation(place));
        body->local_transform = body->initial_local_transform = mat4_init_from_mat4d(place);
    }
    if (bodies.size() > 1)
        remove_overlapping_components(*this, rejected);

    const vehicle_voxel_index index(*this);
    for (c_vehicle_logic_node_link& link : std::exchange(logic_node_links, {}))
        (repair_link(index, link) ? logic_node_links : unmatched_links).push_back(link);
}

// Pairs the halves of all joints and drops the halves that have no partner.
void c_scene_vehicle::link_multibody_parts()
{
    const vehicle_voxel_index index(*this);
    has_no_sleep_component = false;
    for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            has_no_sleep_component |= component.as_no_sleep() != nullptr;
            if (!component.is_joint_half() || !(component.definition->flags & component_flag_has_second_half))
                return;
            c_scene_vehicle_component_base* const found =
                index.find(component.to_body_voxel(component.definition->voxel_location_child));
            c_scene_vehicle_component_dynamic_base* const second = found ? found->as_dynamic() : nullptr;
            if (second && second->is_joint_half() && !second->other_half &&
                !(second->definition->flags & component_flag_has_second_half))
                component.pair_with_secondary(*second);
        });
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        body->remove_components_if(
            [](c_scene_vehicle_component_base& component)
            {
                // A winch without either flag is whole by itself.
                constexpr uint32_t halves = component_flag_has_second_half | component_flag_is_second_half;
                const c_scene_vehicle_component_dynamic_base* const dynamic = component.as_dynamic();
                return dynamic && dynamic->is_joint_half() && component.definition->flags & halves &&
                       !dynamic->other_half;
            });
}

void c_scene_vehicle::remove_empty_bodies()
{
    for (std::unique_ptr<c_scene_vehicle_body>& body : std::exchange(bodies, {}))
        if (!body->components.empty())
            bodies.push_back(std::move(body));
    index_bodies();
}

void c_scene_vehicle::index_bodies()
{
    for (uint32_t i = 0; i < bodies.size(); ++i)
        bodies[i]->physics_user.index = i;
}

void c_scene_vehicle::compute_body_groups()
{
    body_group_index.assign(bodies.size(), 0);
    body_group_mass.assign(bodies.size(), 1);
    body_group_count = 0;
    for (const std::vector<uint32_t>& group : find_joined_bodies(*this, true))
    {
        for (const uint32_t index : group)
            body_group_index[index] = body_group_count;
        ++body_group_count;
    }
}

void c_scene_vehicle::balance_body_masses()
{
    if (!bodies.empty())
        bodies[0]->is_static = is_static;
    for (const std::vector<uint32_t>& cluster : find_joined_bodies(*this, false))
        balance_cluster(*this, cluster);

    total_mass = 0;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        for (const std::unique_ptr<c_scene_vehicle_component_base>& component : body->components)
            total_mass += body->is_static ? 0 : component->get_total_mass();

    heaviest_body_mass = 0;
    heaviest_body_index = 0;
    for (uint32_t i = 0; i < bodies.size(); ++i)
        if (bodies[i]->physics_mass > heaviest_body_mass)
        {
            heaviest_body_mass = bodies[i]->physics_mass;
            heaviest_body_index = i;
        }

    if (body_group_index.size() != bodies.size())
        return;
    std::vector<float> masses(body_group_count);
    for (uint32_t i = 0; i < bodies.size(); ++i)
        masses[body_group_index[i]] += bodies[i]->physics_mass;
    for (uint32_t i = 0; i < bodies.size(); ++i)
        body_group_mass[i] = masses[body_group_index[i]];
}

// Resolves the slots at the ends of all links, and joins electric and rope slots into networks.
void c_scene_vehicle::rebuild_link_islands()
{
    for_each_dynamic_component([](auto& component) { component.detach_slot_networks(); });
    fluid_islands.clear();
    torque_islands.clear();
    electric_islands.clear();
    rope_islands.clear();

    const vehicle_voxel_index index(*this);
    for (c_vehicle_logic_node_link& link : logic_node_links)
    {
        link.slot_0 = link.slot_1 = nullptr;
        c_scene_vehicle_component_base* const ends[] = {index.find(link.voxel_pos_0), index.find(link.voxel_pos_1)};
        if (!ends[0] || !ends[1] || !ends[0]->as_dynamic() || !ends[1]->as_dynamic())
            continue;
        // Only ropes can lead to a body that no joint connects.
        if (link.type != e_logic_node_type::rope &&
            body_group_index[ends[0]->body->get_index()] != body_group_index[ends[1]->body->get_index()])
            continue;
        c_vehicle_slot_base* const slot_0 = ends[0]->as_dynamic()->find_slot_at(link.voxel_pos_0, link.type);
        c_vehicle_slot_base* const slot_1 = ends[1]->as_dynamic()->find_slot_at(link.voxel_pos_1, link.type);
        if (!slot_0 || !slot_1)
            continue;
        link.slot_0 = slot_0;
        link.slot_1 = slot_1;
        if (link.type == e_logic_node_type::electric)
            join_slots(electric_islands, *slot_0->as_electric_slot(), *slot_1->as_electric_slot());
        else if (link.type == e_logic_node_type::rope)
            join_slots(rope_islands, *slot_0->as_rope_slot(), *slot_1->as_rope_slot());
    }
}
