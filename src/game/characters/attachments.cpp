#include "game/characters/attachments.h"

#include "characters/character_actions.h"
#include "characters/character_equipment.h"
#include "foundation/io/archive.h"
#include "game/characters/local_player.h"
#include "game/game_logic.h"
#include "game/interaction/interaction_state.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "platform/input/input_action.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/objects/marker_objects.h"
#include "scene/occupants.h"
#include "scene/scene.h"
#include "serialisation/characters/item_definition.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/body/slots/network_search.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/ladder.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/couplings/handle.h"
#include "vehicle/components/propulsion/doors/door.h"
#include "vehicle/components/propulsion/doors/door_custom.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/sea_animals/animal.h"
#include "wildlife/wildlife_actions.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/detach.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

c_scene_vehicle_component_base* find_linked_component(const c_scene& scene, const c_component_address& address)
{
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(address.vehicle_id);
    const auto index = static_cast<uint32_t>(address.body_index);
    if (!vehicle || index >= vehicle->bodies.size() || !vehicle->bodies[index]->physics_object)
        return nullptr;
    return vehicle->bodies[index]->find_component_at_voxel(address.voxel);
}

c_component_address make_component_address(const c_attachment_vehicle& link)
{
    return {link.vehicle_id, static_cast<int32_t>(link.body_index), link.voxel_position};
}

c_scene_vehicle_component_base* find_linked_component(const c_scene& scene, const c_attachment_vehicle& link)
{
    return link.is_attached ? find_linked_component(scene, make_component_address(link)) : nullptr;
}

// ---- Seats ----

bool compose_seat_hints(const c_scene_vehicle_component_seat& seat, bool use_control_names, mm_string& seat_name,
                        mm_string& lines)
{
    seat_name = seat.get_name();
    lines = "";
    const auto append = [&](const mm_string& hint)
    {
        if (!hint.empty())
            lines += lines.empty() ? hint : mm_string("\n") + hint;
    };
    const auto latched_axes = seat.get_latched_axes();
    for (uint32_t axis = 0; axis < c_seat_controls::axis_count; ++axis)
    {
        const mm_string hint = seat.get_axis_hint(axis, use_control_names);
        const bool is_latched = seat.control_modes[axis] == c_seat_controls::e_control_mode::incremental;
        append(is_latched && !hint.empty() ? hint + mm_string::from_int(latched_axes[axis], ": %d%%") : hint);
    }
    append(seat.holds_axis() ? "<1>Held until you push the other way for a second<0>"
                             : seat.get_trim_hint(use_control_names));
    const auto append_switch = [&](const mm_string& hint, uint32_t index)
    {
        const bool is_latched = seat.get_latched_switches() >> index & 1;
        append(is_latched && !hint.empty() ? "<1>" + hint + ": " + get_localized_text(e_text::on) + "<0>" : hint);
    };
    append_switch(seat.get_trigger_hint(use_control_names), c_seat_controls::hotkey_count);
    for (uint32_t hotkey = 0; hotkey < c_seat_controls::hotkey_count; ++hotkey)
        append_switch(seat.get_hotkey_hint(hotkey, use_control_names), hotkey);
    return !lines.empty();
}

// Returns whether the seat's keys work something else, such as a winch, on a vehicle that is steered from another seat.
static bool is_beside_helm(const c_scene_vehicle_component_seat& seat)
{
    return seat.has_linked_controls() && !seat.has_linked_steering() &&
           std::ranges::any_of(seat.body->vehicle->registries.seats,
                               [](const auto& entry) { return entry.component->has_linked_steering(); });
}

// What the seat's keys reach, also by way of logic blocks and microcontrollers.
struct c_seat_links
{
    std::vector<const c_scene_vehicle_component_base*> sources; // the seat, and the logic that its signals pass
    std::vector<const c_scene_vehicle_component_weapon*> weapons;
    std::vector<c_scene_vehicle_component_dynamic_base*> parts; // everything but logic
};

static c_seat_links find_seat_links(const c_scene_vehicle_component_seat& seat)
{
    const c_scene_vehicle& vehicle = *seat.body->vehicle;
    std::vector<std::pair<c_scene_vehicle_component_base*, c_scene_vehicle_component_base*>> links;
    for (const c_vehicle_logic_node_link& link : vehicle.logic_node_links)
        if (link.slot_0 && link.slot_0->as_logic_slot()) // not a power cable
            links.emplace_back(vehicle.find_component_at_voxel(link.voxel_pos_0),
                               vehicle.find_component_at_voxel(link.voxel_pos_1));
    c_seat_links found = {{&seat}, {}, {}};
    auto& [sources, weapons, parts] = found;
    for (size_t i = 0; i < sources.size(); ++i)
        for (const auto& [from, to] : links)
        {
            if (from != sources[i] || !to)
                continue;
            if (to->as_weapon() && std::ranges::find(weapons, to->as_weapon()) == weapons.end())
                weapons.push_back(to->as_weapon());
            const bool is_logic = to->as_logic_gate() || to->as_microprocessor();
            if (is_logic && std::ranges::find(sources, to) == sources.end())
                sources.push_back(to);
            if (!is_logic && to->as_dynamic())
                parts.push_back(to->as_dynamic());
        }
    return found;
}

static bool names_missing_power(const mm_string& text)
{
    return text.view().find("No power") != std::string_view::npos;
}

// Returns the alert of a part, such as a winch or a rudder, that doesn't work because its battery is empty, or an empty
// string. Parts without a battery may be meant to be off.
static mm_string compose_empty_battery_alert(c_scene_vehicle_component_dynamic_base& part)
{
    if (!names_missing_power(part.get_tooltip_text({}, 0)))
        return {};
    for (uint32_t i = 0; i < part.get_electric_slot_count(); ++i)
        if (const c_vehicle_electric_slot& slot = *part.get_electric_slot(i); propulsion::is_linked_to_battery(slot))
        {
            mm_string text = part.get_tooltip_name({});
            propulsion::append_fault(text, "No power");
            propulsion::append_charge_hint(text, slot);
            return text;
        }
    return {};
}

// Returns the component that closes the opening. A frame opening may have none.
static const c_scene_vehicle_component_dynamic_base* find_door(const c_scene_vehicle_body& body,
                                                               const c_vehicle_door_opening& opening)
{
    for (c_scene_vehicle_component_dynamic_base* const part : body.dynamic_components)
        if ((part->as_door() && part->as_door()->opening == &opening) ||
            (part->as_door_custom() && part->as_door_custom()->opening == &opening))
            return part;
    return nullptr;
}

// Returns whether the opening has a door. A hole without one is meant to be open.
static bool is_closable(const c_scene_vehicle_body& body, const c_vehicle_door_opening& opening)
{
    return opening.is_frame_opening ? opening.frame_end != nullptr : find_door(body, opening) != nullptr;
}

// Returns whether the slot's pipes lead to a pump.
static bool reaches_pump(const c_vehicle_fluid_slot& port)
{
    const auto get_far_side = [](const c_vehicle_fluid_slot& side)
    { return side.owner->as_dynamic()->get_passage(side); };
    const auto is_pump = [](const c_vehicle_fluid_slot& member)
    {
        c_scene_vehicle_component_dynamic_base* const part = member.owner->as_dynamic();
        const auto* const water = part->as_water();
        return part->as_pump() || (water && water->get_kind() == e_water_kind::hand_pump);
    };
    return reaches_slot(port, get_far_side, is_pump);
}

// Returns whether the compartment has a port that leads to a pump.
static bool can_be_pumped(const c_scene_vehicle_body& body, const c_vehicle_compartment& room)
{
    const auto is_pumped = [&](c_scene_vehicle_component_dynamic_base* part)
    {
        const auto* const water = part->as_water();
        return water && water->compartment == &room && std::ranges::any_of(water->fluids, reaches_pump);
    };
    return std::ranges::any_of(body.dynamic_components, is_pumped);
}

// Returns the alert of a door that lets the sea in, or an empty string.
static mm_string compose_door_alert(const c_scene_vehicle_body& body, const c_vehicle_door_opening& opening)
{
    if (!opening.open || !opening.link || !opening.link->is_leaking() || !is_closable(body, opening))
        return {};
    const c_scene_vehicle_component_dynamic_base* const door = find_door(body, opening);
    const bool has_name = door && (!opening.is_frame_opening || door->uses_custom_name());
    mm_string text = has_name ? door->get_tooltip_name({}) : "Door";
    propulsion::append_fault(text, "Open: water comes in");
    if (door)
        propulsion::append_damage_fault(text, *door);
    const c_vehicle_door_link& link = *opening.link;
    const bool can_pump = (link.compartment_a && can_be_pumped(body, *link.compartment_a)) ||
                          (link.compartment_b && can_be_pumped(body, *link.compartment_b));
    return text + (can_pump ? "\n<0>Close it, then pump the water out." : "\n<0>Close it.");
}

// Returns whether the vehicle floats upside down. Submarines and aircraft may roll over on purpose, so one that is
// entirely under water or above it doesn't count, nor does one that a wave throws on its side.
static bool is_capsized(const c_scene_vehicle& vehicle)
{
    constexpr double max_up = -0.4; // of the vertical part of its up axis, at about 114 degrees
    const c_scene_vehicle_body& body = *vehicle.bodies[0];
    const mm_mat4d& frame = body.physics_object->transform;
    const mm_vec3d& position = frame.columns[3].xyz;
    const mm_aabb box = aabb_transform(frame, body.bounds_about_center);
    float sea_level = 0;
    return frame.columns[1].xyz.y < max_up &&
           body.simulation.get_ocean_grid().get_height(position.x, position.z, sea_level) && box.min.y < sea_level &&
           box.max.y > sea_level;
}

// Returns where the lowest hole in the outer hull is, as seen from a seat with the given frame, such as " at the front,
// on the left", or an empty string if there is none. Heights are those in the hull, because the text would change with
// each wave otherwise.
static mm_string describe_lowest_hole(const c_scene_vehicle& vehicle, const mm_mat4d& seat_frame)
{
    const c_scene_vehicle_body* torn = nullptr;
    mm_vec3 hole; // in voxels, which all bodies share
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (const c_vehicle_body_breach& breach : body->breaches.get())
            for (const c_vehicle_body_breach_side& side : breach.sides)
            {
                if (side.key != c_vehicle_body_breach_side::outside)
                    continue;
                mm_vec3 center;
                for (const c_vehicle_body_breach_face& face : side.faces)
                    center += vec3i_to_vec3(face.voxel) * (1.0f / static_cast<float>(side.faces.size()));
                if (torn && center.y >= hole.y)
                    continue;
                torn = body.get();
                hole = center;
            }
    if (!torn)
        return {};
    const mm_aabb& box = torn->local_bounds;
    const mm_vec3d offset = vec3d_init_from_vec3(hole * voxel_size) - (box.min + box.max) / 2;
    // Returns -1, 0 or 1 for the third of the body along the axis that the hole is in.
    const auto find_third = [&](const mm_vec3d& axis)
    {
        const double distance = vec3d_dot(axis, offset), limit = std::abs(vec3d_dot(axis, box.max - box.min)) / 6;
        return (distance > limit) - (distance < -limit);
    };
    const int32_t across = find_third(seat_frame.columns[0].xyz), along = find_third(seat_frame.columns[2].xyz);
    const mm_string text = along > 0 ? " at the front" : along < 0 ? " at the back" : " near the middle";
    return text + (across > 0 ? ", on the right" : across < 0 ? ", on the left" : "");
}

// Returns the alerts of a fire aboard, of a capsized hull, and of a torn one, which lets water in at the latest with
// the next wave.
static std::vector<mm_string> compose_hull_alerts(const c_scene_vehicle_component_seat& seat)
{
    const c_scene_vehicle& vehicle = *seat.body->vehicle;
    std::vector<mm_string> alerts;
    if (vehicle.is_burning())
        alerts.push_back("Hull\n<3>On fire\n<0>Put it out with a Fire Extinguisher.");
    const bool has_capsized = is_capsized(vehicle), can_be_returned = vehicle.can_be_returned();
    if (has_capsized)
        alerts.push_back(mm_string("Hull\n<3>Capsized") + (can_be_returned ? "\n<0>The map can bring it back." : ""));
    const auto is_torn = [](const auto& body) { return !body->breaches.get().empty(); };
    const auto is_leaking = [](const auto& body) { return body->breaches.is_leaking(); };
    if (std::ranges::none_of(vehicle.bodies, is_torn))
        return alerts;
    const bool lets_water_in = std::ranges::any_of(vehicle.bodies, is_leaking);
    mm_string& text = alerts.emplace_back("Hull\n<3>Damaged");
    text += lets_water_in ? ": water comes in" : "";
    if (!has_capsized) // Then the sea comes in through the upper holes.
        text += describe_lowest_hole(vehicle, seat.get_seat_frame());
    text += lets_water_in ? "\n<0>Dive and repair it with an Underwater Welding Torch."
                          : "\n<0>Repair it with a Welding Torch.";
    if (can_be_returned && !has_capsized)
        text += "\nOr the map can bring it back.";
    return alerts;
}

// Returns whether the compartment's water stands as high as the sea because an open door below it leads outside. A full
// one has sunk, unless the door is in its floor, as in the wet bay of a submarine.
static bool is_well(const c_vehicle_hull& hull, const c_vehicle_door_link& link, const c_vehicle_compartment& room)
{
    constexpr float max_fill = 0.9f;
    const auto is_under_water = [&](const mm_vec3& corner)
    { return (hull.get_world_transform() * vec3d_init_from_vec3(corner)).y < room.get_water_level(); };
    const auto is_low = [&](const mm_vec3& corner) { return corner.y < room.centroid.y; };
    return link.opening->open && (!link.compartment_a || !link.compartment_b) &&
           std::ranges::any_of(link.corner, is_under_water) &&
           (room.fill < max_fill || std::ranges::all_of(link.corner, is_low));
}

// Returns whether the compartment is a tank or a well.
static bool is_meant_for_water(const c_scene_vehicle_body& body, const c_vehicle_compartment& room)
{
    const auto is_well_door = [&](const auto& link)
    { return (link->compartment_a == &room || link->compartment_b == &room) && is_well(body.simulation, *link, room); };
    const auto is_tank_port = [&](c_scene_vehicle_component_dynamic_base* part)
    {
        const auto* const water = part->as_water();
        return water && water->compartment == &room && water->get_kind() == e_water_kind::compartment_tank;
    };
    return std::ranges::any_of(body.simulation.door_links, is_well_door) ||
           std::ranges::any_of(body.dynamic_components, is_tank_port);
}

// Returns whether the compartment's water may have come through pipes.
static bool has_port(const c_scene_vehicle_body& body, const c_vehicle_compartment& room)
{
    const auto is_port = [&](c_scene_vehicle_component_dynamic_base* part)
    {
        const auto* const water = part->as_water();
        return water && water->compartment == &room;
    };
    return std::ranges::any_of(body.dynamic_components, is_port);
}

// Returns how much of the sea came into the compartment through doors and holes. Without a port that is all of it, also
// for players who joined later and haven't seen it come in.
static float get_floodwater(const c_scene_vehicle_body& body, const c_vehicle_compartment& room)
{
    return has_port(body, room) ? room.floodwater : room.contents.vol[fluid_sea_water];
}

// Returns whether so much of the sea has come into the hull that the vehicle lies clearly deeper. What pumps have
// brought in is ballast.
static bool is_flooded(const c_scene_vehicle_body& body)
{
    constexpr float max_share = 0.1f; // of the hull's volume
    constexpr float cubic_meters_per_unit = 0.01f;
    float volume = 0;
    for (const std::unique_ptr<c_vehicle_compartment>& room : body.simulation.compartments)
        if (const float water = get_floodwater(body, *room); water > 0 && !is_meant_for_water(body, *room))
            volume += water * cubic_meters_per_unit;
    return volume > max_share * body.simulation.get_interior_volume();
}

// Returns the alert of a flooded hull, or an empty string. Leaks have to be closed first, and have their own alerts. So
// has a capsized hull, whose pumps are out of the water.
static mm_string compose_flood_alert(const c_scene_vehicle& vehicle)
{
    if (is_capsized(vehicle) ||
        std::ranges::none_of(vehicle.bodies, [](const auto& body) { return is_flooded(*body); }))
        return {};
    bool has_open_door = false, is_torn = false, can_pump = false;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
    {
        if (body->breaches.is_leaking())
            return {};
        can_pump |= std::ranges::any_of(body->simulation.compartments, [&](const auto& room)
                                        { return get_floodwater(*body, *room) > 0 && can_be_pumped(*body, *room); });
        is_torn |= !body->breaches.get().empty();
        for (const std::unique_ptr<c_vehicle_door_opening>& opening : body->door_openings)
        {
            if (!compose_door_alert(*body, *opening).empty())
                return {};
            has_open_door |= opening->open && is_closable(*body, *opening);
        }
    }
    const mm_string text = "Hull\n<3>Flooded";
    if (!can_pump && vehicle.can_be_returned())
        return text + "\n<0>It has no bilge pump, but the map can bring it back dry.";
    if (!can_pump)
        return text + (has_open_door ? "\n<0>Close the doors. It" : "\n<0>It") + " has no bilge pump.";
    return text + (has_open_door ? "\n<0>Close the doors, then pump the water out." : "\n<0>Pump the water out.") +
           (!is_torn && vehicle.can_be_returned() ? "\nOr the map can bring it back."
                                                  : ""); // as a torn hull's alert says
}

mm_string compose_leak_warning(const c_scene_vehicle& vehicle)
{
    const auto& seats = vehicle.registries.seats;
    const auto helm = std::ranges::find_if(seats, [](const auto& entry) { return entry.component->has_controls(); });
    const mm_string advice = helm != seats.end() ? ". The helm shows what to do." : ".";
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
    {
        if (body->breaches.is_leaking())
            return "Water comes in" +
                   (is_capsized(vehicle)
                        ? mm_string()
                        : describe_lowest_hole(vehicle,
                                               helm != seats.end() ? helm->component->get_seat_frame() : mm_mat4d())) +
                   advice;
        for (const std::unique_ptr<c_vehicle_door_opening>& opening : body->door_openings)
            if (!compose_door_alert(*body, *opening).empty())
                return "Water comes in through an open door" + advice;
    }
    return {};
}

mm_string compose_driver_alerts(const c_scene_vehicle_component_seat& seat)
{
    constexpr size_t max_alerts = 4;
    if (!seat.has_controls())
        return {};
    // No alert appears twice, since equal parts often lack the same.
    std::vector<mm_string> alerts = compose_hull_alerts(seat);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : seat.body->vehicle->bodies)
        for (const std::unique_ptr<c_vehicle_door_opening>& opening : body->door_openings)
            if (const mm_string alert = compose_door_alert(*body, *opening);
                !alert.empty() && alerts.size() < max_alerts && std::ranges::find(alerts, alert) == alerts.end())
                alerts.push_back(alert);
    if (const mm_string alert = compose_flood_alert(*seat.body->vehicle); !alert.empty() && alerts.size() < max_alerts)
        alerts.push_back(alert);
    const auto add_part = [&](const c_scene_vehicle_component_base& part, mm_string text)
    {
        propulsion::append_damage_fault(text, part);
        if (alerts.size() < max_alerts && text != part.get_tooltip_name({}) &&
            std::ranges::find(alerts, text) == alerts.end())
            alerts.push_back(text);
    };
    // A broken seat or logic block passes nothing on. Then hints to the parts behind it, such as to start the engine,
    // ask for what the player can't do.
    const c_seat_links links = find_seat_links(seat);
    const auto is_broken = [&](const auto* part) { return part->get_condition() == 0 && seat.has_linked_controls(); };
    const auto broken = std::ranges::find_if(links.sources, is_broken);
    if (broken != links.sources.end())
        add_part(**broken, (*broken)->get_tooltip_name({}));
    const auto has_fault = [](const mm_string& text) { return text.view().find("<3>") != std::string_view::npos; };
    const bool shows_parts = !is_beside_helm(seat) && !is_capsized(*seat.body->vehicle); // No engine helps then.
    for (const std::unique_ptr<c_scene_vehicle_body>& body : seat.body->vehicle->bodies)
        for (const c_scene_vehicle_component_dynamic_base* const part : body->dynamic_components)
            if (alerts.size() < max_alerts && shows_parts && part->alerts_driver())
                if (const mm_string text = part->get_tooltip_text({}, 0);
                    broken == links.sources.end() || part->damage != 0 || has_fault(text))
                    add_part(*part, text);
    for (const c_scene_vehicle_component_weapon* const weapon : links.weapons)
    {
        mm_string text = weapon->get_tooltip_name({});
        weapon->append_faults(text);
        add_part(*weapon, text);
    }
    // One part stands for all that share the battery.
    for (size_t i = 0; i < links.parts.size() && std::ranges::none_of(alerts, names_missing_power); ++i)
        if (const mm_string alert = compose_empty_battery_alert(*links.parts[i]); !alert.empty())
            add_part(*links.parts[i], alert);
    mm_string lines;
    for (const mm_string& alert : alerts)
        lines += (lines.empty() ? "<3>" : "\n<3>") + alert;
    return lines;
}

mm_string compose_line_alerts(const c_scene& scene, const c_scene_vehicle_component_seat& seat)
{
    if (!seat.has_controls())
        return {};
    const uint32_t vehicle_id = seat.body->physics_user.id;
    int32_t counts[3] = {}; // by rope type, as is_moored
    bool is_moored[3] = {};
    for (const std::unique_ptr<c_rope>& rope : scene.ropes->active)
    {
        if (rope->is_held() || !rope->has_end_on(vehicle_id) || rope->is_within_one_vehicle())
            continue;
        const uint32_t other_id =
            rope->anchor_a.vehicle_id == vehicle_id ? rope->anchor_b.vehicle_id : rope->anchor_a.vehicle_id;
        const c_scene_vehicle* const other = scene.local_vehicles->find_vehicle(other_id);
        const auto type = static_cast<size_t>(rope->rope_type);
        if (!other || type >= std::size(counts))
            continue;
        counts[type] += other->is_static || rope->rope_type != e_rope_type::rope;
        is_moored[type] |= other->is_static;
    }
    mm_string lines;
    for (size_t type = 0; type < std::size(counts); ++type)
    {
        if (counts[type] == 0)
            continue;
        const int32_t item = get_item_of_rope_type(static_cast<e_rope_type>(type));
        lines += mm_string(lines.empty() ? "" : "\n") + (is_moored[type] ? "<3>" : "<0>") +
                 get_item_display_name(static_cast<c_item_data::e_item>(item)) +
                 (counts[type] > 1 ? "s attached: " + mm_string::from_int(counts[type], "%d") : " attached");
    }
    return lines;
}

// Returns what to show in place of the list of controls if it is empty. A seat without links is a passenger's if the
// vehicle is steered from another one.
static mm_string explain_missing_hints(const c_scene_vehicle_component_seat& seat)
{
    if (!seat.has_controls())
        return {};
    for (const auto& [body_index, other] : seat.body->vehicle->registries.seats)
        if (other->has_linked_controls())
            return seat.has_linked_controls() ? "The controls have no labels" : "";
    return "Nothing is linked to the controls";
}

void post_seat_hints(const c_character_context& context, const c_scene_object_character& character,
                     bool shows_new_switches)
{
    c_event_logic_to_game_update_pilot_seat_labels labels = {.shows_new_switches = shows_new_switches};
    if (character.seat)
    {
        context.local_player.shows_gamepad = g_is_gamepad_used;
        compose_seat_hints(*character.seat, /*use_control_names*/ false, labels.label_1, labels.label_2);
        const mm_string& alerts = context.local_player.driver_alerts;
        if (labels.label_2.empty())
            labels.label_2 = explain_missing_hints(*character.seat);
        labels.label_2 += (labels.label_2.empty() || alerts.empty() ? "" : "\n") + alerts;
        labels.visible = !labels.label_2.empty();
        context.local_player.shown_switches = character.seat->get_latched_switches();
        context.local_player.shown_axes = character.seat->get_latched_axes();
    }
    post_event(context.logic_to_game, std::move(labels));
}

// Updates the local player's hat, hints and camera after sitting down or getting up.
static void present_seat_change(const c_character_context& context, c_scene_object_character& character)
{
    if (!character.is_local)
        return;
    const e_hat_mesh hat = character.seat ? character.seat->outfit_style : e_hat_mesh();
    character.outfit_override = hat != e_hat_mesh();
    c_character_visual_data& appearance = character.record->visual_data;
    if (std::exchange(appearance.hat_mesh_override, hat) != hat)
        send_record<c_client_to_server_request_leave_wardrobe>(
            context.network.requests, write_binary([&](mm_archive& archive) { appearance.serialize(archive); }));
    post_seat_hints(context, character);
    // The look angles are relative to the body, which has just turned.
    post_event(context.logic_to_game,
               c_event_logic_to_game_set_camera_orientation{character.look_yaw, character.look_pitch});
    enforce_view_settings(context);
}

void prepare_for_seat(c_scene& scene, const c_pseudo_object& object, const c_scene_vehicle_component_seat& seat)
{
    constexpr double reach = 10; // meters; a script may seat somebody from any distance
    if (seat.has_occupant() || !seat.body->physics_object)
        return;
    const mm_vec3d place = get_seat_frame(seat).columns[3].xyz;
    c_scene_object_character* const character = object.get_character();
    if (character && vec3d_distance(object.get_position(), place) > reach)
    {
        scene.ropes->drop_held_rope(*scene.physics, object.id);
        character->release_handle_1();
        character->release_handle_2();
    }
    move_bombs_with(object, place, *scene.dynamics, *scene.physics);
}

bool seat_character(const c_character_context& context, c_scene_object_character& character,
                    c_scene_vehicle_component_seat& seat)
{
    if (!seat.has_occupant())
        get_up(context, character);
    prepare_for_seat(context.scene, *character.record, seat);
    if (!attach_character_to_seat(context.physics, character, seat))
        return false;
    present_seat_change(context, character);
    call_seat_callbacks(context.scene, character, character.seat_link.vehicle_id, seat.get_name(),
                        /*is_sitting_down*/ true);
    return true;
}

void unseat_character(const c_character_context& context, c_scene_object_character& character)
{
    unseat_character(context.scene, character, [&] { present_seat_change(context, character); });
}

c_seat_controls* find_operated_controls(const c_scene_object_character& character)
{
    if (character.seat)
        return character.seat;
    return character.equipment->remote_control ? &character.equipment->remote_control->controls : nullptr;
}

// ---- Ladders ----

static mm_shared_ptr<c_scene_ladder_segment> find_ladder_segment(const c_scene& scene,
                                                                 const c_scene_object_character& character)
{
    const c_character_attach_state& links = character.record->attach_state;
    if (links.scene_ladder.is_attached)
    {
        const c_scene_tile_definition* const tile = scene.tiles->find_simulating_definition(character.get_position());
        c_scene_object* const object = tile ? tile->find_object(links.scene_ladder.scene_object_id) : nullptr;
        if (object && object->as_ladder())
            return object->as_ladder()->segment;
    }
    c_scene_vehicle_component_base* const component = find_linked_component(scene, links.vehicle_ladder);
    return component && component->as_ladder() ? component->as_ladder()->segment : nullptr;
}

// Turns the view of a player who took the ladder from above or from behind.
static void face_ladder(c_logic_to_game_queue& logic_to_game, const c_scene_object_character& character)
{
    constexpr double max_angle = 0.5; // the cosine
    constexpr double min_level = 0.5; // a ladder that lies flat has no front
    const c_scene_ladder_segment& segment = *character.ladder.segment;
    const mm_vec3d outward =
        mat4d_transform_vector(segment.object->transform, vec3d_init_from_vec3(segment.orientation.columns[1]));
    const mm_vec3d inward = mat4d_transform_vector(mat4d_inverse(character.transform), mm_vec3d() - outward);
    const double level = std::hypot(inward.x, inward.z);
    const double ahead = inward.x * std::sin(character.look_yaw) + inward.z * std::cos(character.look_yaw);
    if (level > min_level && ahead < level * max_angle)
        post_event(logic_to_game, c_event_logic_to_game_set_camera_orientation{
                                      static_cast<float>(std::atan2(inward.x, inward.z)), character.look_pitch});
}

static void enter_ladder(const c_character_context& context, c_scene_object_character& character)
{
    const c_character_attach_state& links = character.record->attach_state;
    const c_ladder_link ladder = {find_ladder_segment(context.scene, character), links.scene_ladder,
                                  links.vehicle_ladder};
    if (!ladder.segment || !ladder.segment->object)
        return;
    unseat_character(context, character);
    attach_character_to_ladder(context.physics, character, ladder);
    if (character.is_local)
    {
        context.logic.interaction->clear_targets();
        face_ladder(context.logic_to_game, character);
    }
    call_seat_callbacks(context.scene, character, get_ladder_vehicle_id(character), "", /*is_sitting_down*/ true);
}

void get_up(const c_character_context& context, c_scene_object_character& character)
{
    unseat_character(context, character);
    leave_ladder(context.scene, character, {});
}

// ---- The attachment pass ----

bool can_be_carried(const c_pseudo_object& object)
{
    if (object.live && object.live->creature)
        return object.live->creature->has_flag(creature_can_be_carried);
    return object.type == e_dynamic_object_type::character &&
           (object.char_type == e_char_type::npc ||
            (object.char_type == e_char_type::player && object.pseudo_health <= 0));
}

static void release_dropped_links(const c_character_context& context, c_scene_object_character& character)
{
    const c_character_attach_state links = character.record->attach_state;
    const bool is_ladder_gone = character.is_on_ladder() && !character.ladder.segment->object;
    if (is_ladder_gone || !(links.scene_ladder.is_attached || links.vehicle_ladder.is_attached))
        leave_ladder(context.scene, character, {});
    if (!links.carrying_object.is_attached)
        drop_carried_object(context.physics, character, false);
    if (!links.animal.is_attached && character.action_state == e_character_action::seized)
        release_from_carrier(context.physics, character);
    if (character.seat && links.vehicle_seat != character.seat_link)
    {
        unseat_character(context, character);
        character.record->attach_state.vehicle_seat = links.vehicle_seat;
    }
    // A host's own world takes players off a vehicle that is removed or that a script moves, and presents nothing.
    if (character.outfit_override && !character.seat)
        present_seat_change(context, character);
    if (character.handle_2 && !links.vehicle_handle_left.is_attached)
        character.release_handle_2();
    if (character.handle_1 && !links.vehicle_handle_right.is_attached)
        character.release_handle_1();
}

static void resume_carrying(const c_character_context& context, c_scene_object_character& character)
{
    c_attachment_scene_object& link = character.record->attach_state.carrying_object;
    c_scene_object* const object = context.scene.dynamics->find_live_object(link.scene_object_id);
    if (!object)
        return;
    const bool is_carried =
        object->as_creature() ? pickup_creature(context.physics, character, *object->as_creature())
        : object->as_character()
            ? pickup_character(context.physics, character, *object->as_character())
            : object->as_movable() && pickup_movable(context.physics, character, *object->as_movable(), {});
    if (!is_carried) // otherwise it would be snatched from any distance once it is free
        link = {};
}

// A player who joins while an animal holds the character learns it from the record alone.
static void resume_being_seized(const c_character_context& context, c_scene_object_character& character)
{
    c_scene_object* const holder =
        context.scene.dynamics->find_live_object(character.record->attach_state.animal.scene_object_id);
    c_scene_object_animal* const animal = holder ? holder->as_animal() : nullptr;
    c_scene_object_creature* const creature = holder ? holder->as_creature() : nullptr;
    if (animal && !animal->is_holding_prey())
        animal_carry_character(context.scene, *animal, character);
    else if (creature && !creature->held_object)
        creature_carry_character(context.scene, *creature, character);
}

void apply_character_attachment_state(const c_character_context& context, c_scene_object_character& character)
{
    release_dropped_links(context, character);

    c_scene& scene = context.scene;
    const c_character_attach_state& links = character.record->attach_state;
    if (links.animal.is_attached && !character.carrier)
        resume_being_seized(context, character);
    if (c_scene_vehicle_component_base* const seat =
            character.seat ? nullptr : find_linked_component(scene, links.vehicle_seat);
        seat && seat->as_seat())
    {
        seat_character(context, character, *seat->as_seat());
        // The vehicle has loaded after its player sat down, whose client only sends the view when it changes.
        if (character.is_driven)
            character.set_look(character.input.view);
    }
    // Someone in a harness must be seated first, because sitting down drops what they carry.
    const bool awaits_seat = links.vehicle_seat.is_attached && !character.seat;
    if (links.carrying_object.is_attached && !character.carried_object && !awaits_seat)
        resume_carrying(context, character);
    if ((links.scene_ladder.is_attached || links.vehicle_ladder.is_attached) && !character.is_on_ladder())
        enter_ladder(context, character);
    if (c_scene_vehicle_component_base* const left =
            character.handle_2 ? nullptr : find_linked_component(scene, links.vehicle_handle_left);
        left && left->as_handle())
        attach_character_to_handle_2(context.physics, character, *left->as_handle());
    if (c_scene_vehicle_component_base* const right =
            character.handle_1 ? nullptr : find_linked_component(scene, links.vehicle_handle_right);
        right && right->as_handle())
        attach_character_to_handle_1(context.physics, character, *right->as_handle());
}

void free_character(const c_character_context& context, c_scene_object_character& character)
{
    get_up(context, character);
    detach_character_from_all(context.scene, character);
}

void detach_characters_from_vehicle(const c_character_context& context, uint32_t vehicle_id)
{
    const mm_ring_queue<c_pseudo_object*>& objects = context.scene.dynamics->live_objects;
    for (uint32_t i = 0; i < objects.size(); ++i) // scripts may add objects
    {
        c_scene_object_character* const character = objects[i]->get_character();
        if (!character)
            continue;
        const bool was_attached =
            character->seat_link.vehicle_id == vehicle_id || character->ladder.on_vehicle.vehicle_id == vehicle_id;
        if (character->seat_link.vehicle_id == vehicle_id)
            unseat_character(context, *character);
        if (character->ladder.on_vehicle.vehicle_id == vehicle_id)
            leave_ladder(context.scene, *character, {0, 10, 0});
        detach_character_from_vehicle(context.physics, *character, vehicle_id);
        if (was_attached && !character->is_following()) // a follower on a ladder goes on from where they fall
            detach_character_from_all(context.scene, *character);
    }
}
