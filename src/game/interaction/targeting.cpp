// Finds what the local player aims at, and posts its tooltip.
#include "characters/character.h"
#include "game/characters/attachments.h"
#include "game/characters/local_player.h"
#include "game/game_logic.h"
#include "game/interaction/interaction.h"
#include "game/interaction/interaction_rules.h"
#include "game/interaction/interaction_state.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/ladder_list.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/marker_objects.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/ladder.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/component_mesh.h"
#include "vehicle/framework/mesh/mesh_build_data.h"
#include "wildlife/creatures/creature.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// One ray from the character's head. Each pass replaces the result only with something nearer, and finds nothing behind
// a wall.
class c_target_search
{
public:
    c_target_search(const c_character_context& character_context, const c_scene_object_character& searcher)
        : context(character_context),
          character(searcher),
          ray{searcher.get_head_position(), character_context.local_player.get_view_direction()},
          segment{ray.origin, get_point_at(reach)},
          skips_vehicles(searcher.third_person_view && searcher.is_seated())
    {
        context.physics.raycast_all(segment, physics_hits);
        const auto wall = std::ranges::find_if(physics_hits, [&](const mm_raycast_hit& hit) { return is_wall(hit); });
        if (wall == physics_hits.end())
            return;
        wall_distance = std::sqrt((*wall).distance_squared);
        wall_steepness = std::abs(vec3_dot(ray.direction, (*wall).normal));
    }

    void search_vehicles();
    void search_world_objects();
    void search_physics();
    void search_lying();
    void search_ladders();
    void store(c_interaction_state& state) const;

private:
    static constexpr float reach = 3, ladder_reach = 1, swimmer_ladder_reach = 1.5f; // meters
    static constexpr float wall_margin = 0.1f; // meters below its surface; keeps what is mounted flush with it usable

    // The ladder under the crosshair, which may be seen from behind.
    struct c_grip
    {
        float distance = FLT_MAX;
        c_scene_object_ladder* on_tile = nullptr;
        c_scene_vehicle_component_ladder* on_vehicle = nullptr;
    };

    mm_vec3d get_point_at(float distance) const { return ray.origin + vec3d_init_from_vec3(ray.direction * distance); }
    float get_distance_to(const mm_ray_hit& hit) const
    {
        return static_cast<float>(vec3d_distance(ray.origin, hit.point));
    }
    bool is_wall(const mm_raycast_hit& hit) const;
    bool is_behind_wall(float distance) const { return (distance - wall_distance) * wall_steepness > wall_margin; }
    std::optional<float> hit_component(const c_vehicle_voxel_hit& hit) const;
    void offer_component(c_scene_vehicle_component_base& found, float distance, const mm_vec3d& point);
    bool offer_object(c_scene_object& found, uint32_t id, float distance, float limit);
    bool offer_living(c_scene_object& found, uint32_t id, float distance, float limit);
    bool is_beside(const mm_oriented_box& ladder) const;
    void find_grip_on_vehicle(const c_scene_ladder_segment& segment, c_grip& best_grip) const;
    c_grip find_grip() const;
    bool is_usable() const;
    bool is_at_fixture() const;
    bool is_ignored(c_scene_object& living, const mm_physics_scene_object* part) const;
    c_interaction_state::entrance find_entrance() const;
    bool is_usable_while_attached() const;

    const c_character_context& context;
    const c_scene_object_character& character;
    const mm_ray_dir ray;
    const mm_ray segment;
    const bool skips_vehicles;
    mm_ring_queue<mm_raycast_hit> physics_hits;
    float wall_distance = FLT_MAX; // of the world's geometry
    float wall_steepness = 1;      // the sine of the angle between the ray and the wall, 0 to 1

    float best = FLT_MAX; // the distance of the result, which is either a component or an object
    mm_vec3d hit_point;
    c_scene_vehicle_component_base* component = nullptr;
    bool is_own_physics_hit = false; // the ray met the component's own physics object, such as a door leaf
    c_scene_object* object = nullptr;
    uint32_t object_id = 0; // 0 for an object of a tile
    c_interaction_state::entrance covered_entrance;
};

// Tiles' ladders have physics objects, too, but players can see and reach between the rungs.
bool c_target_search::is_wall(const mm_raycast_hit& hit) const
{
    const bool is_world = !hit.object || !hit.object->owner || hit.object->owner->kind == e_physics_user::none;
    return is_world && std::ranges::none_of(context.scene.ladders->segments,
                                            [&](const mm_shared_ptr<c_scene_ladder_segment>& ladder)
                                            { return ladder->object == hit.object; });
}

// Returns the distance at which the ray meets the component's shape, having entered one of its voxels.
std::optional<float> c_target_search::hit_component(const c_vehicle_voxel_hit& hit) const
{
    constexpr uint8_t half_side = 2; // a surface shape
    c_scene_vehicle_component_base& part = *hit.component;
    const float voxel_distance = hit.t * reach;
    const c_vehicle_component_surface* const entered =
        part.find_surface_at(part.to_definition_voxel(hit.voxel), vector_to_voxel_direction(hit.adjacent - hit.voxel));
    if (entered && entered->shape != half_side)
        return voxel_distance;

    const mm_mat4d transform = part.get_world_transform();
    float distance = 0;
    c_mesh_build_data surface_mesh;
    for (const c_vehicle_component_surface& surface : part.get_surfaces())
    {
        if (&surface != entered && surface.is_face_aligned())
            continue;
        surface.build_mesh(surface_mesh, /*outlined*/ false, /*double_sided*/ false);
        if (surface_mesh.raycast(ray, transform, distance))
            return voxel_distance;
    }

    const c_vehicle_component_definition& definition = *part.definition;
    const auto hits_mesh = [&](const c_component_mesh& mesh, const mm_vec3i& voxel)
    {
        mm_mat4 placement = definition.mirror_matrix();
        mat4_get_translation(placement) = voxel_to_position(voxel);
        mm_color8 color;
        return mesh.raycast(ray, transform * mat4d_init_from_mat4(placement), definition.mirror_flips_winding(),
                            distance, color);
    };
    if (hits_mesh(*definition.mesh_data, {}) || hits_mesh(*definition.mesh_0, {}) ||
        (part.is_pick_mesh_tested() && hits_mesh(*definition.mesh_1, definition.dynamic_body_position)))
        return distance;
    return part.as_microprocessor() ? std::optional(voxel_distance) : std::nullopt;
}

void c_target_search::offer_component(c_scene_vehicle_component_base& found, float distance, const mm_vec3d& point)
{
    best = distance;
    hit_point = point;
    component = &found;
    object = nullptr;
}

bool c_target_search::offer_object(c_scene_object& found, uint32_t id, float distance, float limit)
{
    if (distance >= best || distance >= limit || is_behind_wall(distance))
        return false;
    best = distance;
    hit_point = get_point_at(distance);
    component = nullptr;
    object = &found;
    object_id = id;
    return true;
}

void c_target_search::search_vehicles()
{
    if (skips_vehicles)
        return;
    std::vector<c_vehicle_voxel_hit> hits;
    std::vector<const c_scene_vehicle_component_base*> examined;
    for (const auto& entry : context.scene.local_vehicles->entries)
    {
        hits.clear();
        if (!entry->is_ready() ||
            !entry->vehicle->raycast_voxels(segment, hits, context.local_player.is_in_vehicle_editor))
            continue;
        for (const c_vehicle_voxel_hit& hit : hits)
        {
            const bool is_ladder = hit.component->as_ladder() != nullptr;
            if ((is_ladder && character.is_on_ladder()) || !hit.component->is_in_world() ||
                std::ranges::find(examined, hit.component) != examined.end())
                continue;
            examined.push_back(hit.component);
            const std::optional<float> distance = hit_component(hit);
            if (!distance)
                continue;
            if (hit.t * reach < min(best, is_ladder ? ladder_reach : reach) && !is_behind_wall(*distance))
                offer_component(*hit.component, hit.t * reach, get_point_at(*distance));
            break;
        }
    }
}

void c_target_search::search_world_objects()
{
    for (const c_pseudo_object* const record : context.scene.dynamics->live_objects)
    {
        c_scene_object_movable* const movable = record->live->movable.get();
        if (!movable || character.action_state != e_character_action::free)
            continue;
        mm_ring_queue<c_movable_hit> hits;
        if (movable->raycast_box(hits, ray))
            offer_object(*movable, record->id, get_distance_to(hits[0].hit), reach);
    }

    const c_scene_tile_definition* const tile =
        context.scene.tiles->find_simulating_definition(character.get_position());
    if (!tile)
        return;
    mm_ring_queue<c_interactable_hit> interactables;
    for (c_scene_object_interactable& interactable : tile->interactables)
    {
        if (interactable.use_case != c_scene_object_interactable::development_only && !interactable.is_purchased)
            interactable.pick(ray.origin, vec3d_init_from_vec3(ray.direction), interactables);
    }
    for (const c_interactable_hit& hit : interactables)
        offer_object(*hit.object, 0, std::sqrt(hit.distance_squared), reach);
}

bool c_target_search::is_ignored(c_scene_object& living, const mm_physics_scene_object* part) const
{
    const c_scene_object_creature* const creature = living.as_creature();
    return &living == &character || &living == character.carried_object ||
           (living.as_character() && living.as_character()->is_lying_in_pose()) ||
           (creature && !creature->ragdoll.empty() &&
            std::ranges::none_of(creature->ragdoll.links,
                                 [&](const c_ragdoll::link& link) { return link.body == part; }));
}

// Returns the seat or ladder that is the result so far, if the character can take it.
c_interaction_state::entrance c_target_search::find_entrance() const
{
    const bool can_take = component && !character.is_seated() && !character.is_on_ladder();
    return can_take && can_board(character, *component)
               ? c_interaction_state::entrance{.component = component->get_address()}
               : c_interaction_state::entrance();
}

// Returns whether the result so far is a fixed thing that the player can use, such as a workbench or a switch. Seats
// and ladders don't count, since the prompt names them together with the person in front.
bool c_target_search::is_at_fixture() const
{
    return component ? !component->as_seat() && !component->as_ladder() && is_usable() : object && object_id == 0;
}

bool c_target_search::offer_living(c_scene_object& found, uint32_t id, float distance, float limit)
{
    const c_scene_object_character* const person = found.as_character();
    if (person && !person->is_seated() && is_player_absent(context.network, *person->record) && is_at_fixture())
        return false;
    const c_interaction_state::entrance behind = find_entrance();
    if (!offer_object(found, id, distance, limit))
        return false;
    if (behind)
        covered_entrance = behind;
    return true;
}

// Returns the component whose own physics object was hit, such as a harness or a door leaf, or null.
c_scene_vehicle_component_base* find_hit_component(const mm_raycast_hit& hit)
{
    if (!hit.object || !hit.object->owner)
        return nullptr;
    if (c_scene_vehicle_component_base* const part = propulsion::find_part_owner(*hit.object))
        return part;
    const c_physics_user_record& record = *hit.object->owner;
    return record.kind == e_physics_user::component ? static_cast<c_scene_vehicle_component_base*>(record.owner)
                                                    : nullptr;
}

void c_target_search::search_physics()
{
    for (const mm_raycast_hit& hit : physics_hits)
    {
        const c_physics_user_record* const owner = hit.object ? hit.object->owner : nullptr;
        const e_physics_user kind = owner ? owner->kind : e_physics_user::none;
        const float distance = std::sqrt(hit.distance_squared);
        if (kind == e_physics_user::character || kind == e_physics_user::creature)
        {
            c_scene_object* const living = context.scene.dynamics->find_live_object(owner->object_id);
            if (living && !is_ignored(*living, hit.object) &&
                offer_living(*living, owner->object_id, distance, wall_distance))
                return;
        }
        else if (c_scene_vehicle_component_base* const part = find_hit_component(hit))
        {
            if (skips_vehicles)
                return;
            if (distance < best && !is_behind_wall(distance) && part->as_dynamic() &&
                part->as_dynamic()->is_blocking_at(segment))
            {
                offer_component(*part, distance, hit.point);
                is_own_physics_hit = true;
                return;
            }
        }
    }
}

// Another player who has collapsed has no ragdoll here, and people in beds and arms have none at all.
void c_target_search::search_lying()
{
    for (const c_pseudo_object* const record : context.scene.dynamics->live_objects)
    {
        c_scene_object_character* const other = record->get_character();
        if (!other || other == &character || other == character.carried_object || !other->is_lying_in_pose() ||
            vec3d_distance(other->get_position(), ray.origin) > reach + 2 * c_scene_object_character::half_height)
            continue;
        if (const std::optional<double> distance = other->raycast_pose(segment))
            offer_living(*other, record->id, static_cast<float>(*distance), wall_distance);
    }
}

// ---- Ladders ----

// Measures from the whole body, because the eyes of a player on a deck are far above the ladder that leads down.
bool c_target_search::is_beside(const mm_oriented_box& ladder) const
{
    constexpr mm_vec3d soles = {0, -c_scene_object_character::half_height, 0};
    const double margin = character.is_swimming() ? swimmer_ladder_reach : ladder_reach;
    const mm_vec3d margins = {margin, margin, margin};
    const mm_aabb& box = ladder.local_box;
    mm_ray_hit hit;
    return ray_hit_oriented_box({ladder.transform, {box.min - margins, box.max + margins}},
                                {ray.origin, character.get_position() + soles}, hit);
}

void c_target_search::find_grip_on_vehicle(const c_scene_ladder_segment& ladder, c_grip& best_grip) const
{
    const c_physics_user_record* const owner = ladder.object->owner;
    const c_scene_vehicle* const vehicle = owner && owner->kind == e_physics_user::vehicle_body
                                               ? context.scene.local_vehicles->find_vehicle(owner->id)
                                               : nullptr;
    if (!vehicle)
        return;
    bool is_in_reach = false;
    c_grip grip;
    for (c_scene_vehicle_component_dynamic_base* const part : vehicle->bodies[owner->index]->dynamic_components)
    {
        c_scene_vehicle_component_ladder* const piece = part->as_ladder();
        if (!piece || piece->segment.get() != &ladder)
            continue;
        // Up to the next piece, which may be a block away.
        constexpr mm_vec3 half = {0.5f, 0.5f, 0.5f};
        const mm_vec3 along = vec3i_to_vec3(piece->definition->ladder_direction);
        const mm_vec3 gap = {std::abs(along.x), std::abs(along.y), std::abs(along.z)};
        const mm_vec3 min = vec3i_to_vec3(piece->get_voxel_min()) - half - gap;
        const mm_vec3 max = vec3i_to_vec3(piece->get_voxel_max()) + half + gap;
        const mm_oriented_box box = {piece->get_world_transform(),
                                     {vec3d_init_from_vec3(min * voxel_size), vec3d_init_from_vec3(max * voxel_size)}};
        is_in_reach = is_in_reach || is_beside(box);
        mm_ray_hit hit;
        if (ray_hit_oriented_box(box, segment, hit) && get_distance_to(hit) < grip.distance)
            grip = {.distance = get_distance_to(hit), .on_vehicle = piece};
    }
    if (is_in_reach && grip.distance < best_grip.distance)
        best_grip = grip;
}

c_target_search::c_grip c_target_search::find_grip() const
{
    mm_ring_queue<c_ladder_hit> on_tile;
    if (const c_scene_tile_definition* const tile =
            context.scene.tiles->find_simulating_definition(character.get_position()))
        for (c_scene_object_ladder& ladder : tile->ladders)
            if (is_beside({ladder.transform, ladder.get_local_box()}))
                ladder.raycast_box(on_tile, ray);
    c_grip best_grip;
    for (const c_ladder_hit& hit : on_tile)
        if (get_distance_to(hit.hit) < best_grip.distance)
            best_grip = {.distance = get_distance_to(hit.hit), .on_tile = hit.object};
    for (const mm_shared_ptr<c_scene_ladder_segment>& ladder : context.scene.ladders->segments)
    {
        const mm_vec3d middle = ladder->object->transform * ((ladder->start + ladder->end) / 2);
        if (vec3d_distance(middle, ray.origin) < ladder->reach / 2 + reach)
            find_grip_on_vehicle(*ladder, best_grip);
    }
    return best_grip;
}

// Returns whether the player aims at something that they can act on.
bool c_target_search::is_usable() const
{
    if (!component || is_own_physics_hit)
        return component || object;
    return is_interactive_at(
        *component, vec3_init_from_vec3d(mat4d_inverse_transform_point(component->get_world_transform(), hit_point)));
}

// A ladder beside the player can be taken anywhere, also between its rungs. What the player can use in front of it
// or behind it comes first. If that is a person, the prompt names both.
void c_target_search::search_ladders()
{
    const bool is_at_person = object && (object->as_character() || object->as_creature());
    if (character.is_seated() || character.is_on_ladder() || covered_entrance || (is_usable() && !is_at_person))
        return;
    const c_grip grip = find_grip();
    // A ladder outside the wall of a building can't be taken from inside.
    const bool is_from_behind =
        grip.on_tile && mat4d_inverse_transform_point(grip.on_tile->transform, ray.origin).z <= 0;
    if (grip.distance > reach || (is_from_behind ? grip.distance > wall_distance : is_behind_wall(grip.distance)) ||
        (component && grip.distance > best))
        return;
    if (is_at_person && grip.on_tile)
        covered_entrance = {.tile_ladder = grip.on_tile->object_index};
    else if (is_at_person)
        covered_entrance = {.component = grip.on_vehicle->get_address()};
    else if (grip.on_vehicle)
        offer_component(*grip.on_vehicle, grip.distance, get_point_at(grip.distance));
    else
    {
        best = FLT_MAX;
        offer_object(*grip.on_tile, 0, grip.distance, reach);
    }
}

// From a seat or a ladder, only controls and displays are offered.
bool c_target_search::is_usable_while_attached() const
{
    if ((component->as_handle() && !is_in_harness(character)) || component == character.seat)
        return false;
    const mm_vec3 point =
        vec3_init_from_vec3d(mat4d_inverse_transform_point(component->get_world_transform(), hit_point));
    return component->uses_custom_name() || is_interactive_at(*component, point) ||
           !component->get_logic_nodes().empty();
}

void c_target_search::store(c_interaction_state& state) const
{
    state.clear_targets();
    state.covered_entrance = covered_entrance;
    if (object)
    {
        state.hover_hit_position = vec3_init_from_vec3d(mat4d_inverse_transform_point(object->transform, hit_point));
        state.hover_object_id = object_id;
        if (object_id == 0)
            state.hover_tile_object = {object->tile_coordinate, object->object_index};
    }
    if (!component || ((character.is_seated() || character.is_on_ladder()) && !is_usable_while_attached()))
        return;
    state.target_component = component->get_address();
    state.target_world_position = hit_point;
    state.target_point =
        is_own_physics_hit
            ? mm_vec3()
            : vec3_init_from_vec3d(mat4d_inverse_transform_point(component->get_world_transform(), hit_point));
}

bool is_holding_button(const c_scene& scene, const c_interaction_state::key& key)
{
    c_scene_vehicle_component_base* const held =
        key.held_button ? find_linked_component(scene, *key.held_button) : nullptr;
    if (!held || !held->as_dynamic())
        return false;
    return held->as_dynamic()->is_use_point(key.held_button_point) ||
           (key.is_down && held->as_button() && held->as_button()->get_button_type() == e_button_type::lever);
}

void describe_target_health(const c_scene& scene, const c_interaction_state& state, interactable_tooltip_data& tooltip)
{
    constexpr float cold_temperature = 5;
    const c_pseudo_object* const patient = state.find_patient(scene);
    tooltip.has_component = state.find_target_component(scene) != nullptr;
    tooltip.has_health = patient != nullptr;
    tooltip.is_plain_object = !patient && state.find_hover_object(scene);
    if (!patient)
        return;
    const c_pseudo_object& record = *patient;
    const c_difficulty_settings& settings = get_difficulty_settings();
    const bool is_hurt = record.pseudo_health < record.pseudo_max_health;
    tooltip.show_health = record.type == e_dynamic_object_type::creature ? is_hurt
                          : record.char_type == e_char_type::player      ? is_hurt && settings.player_damage
                                                                         : settings.npc_damage;
    tooltip.is_cold = tooltip.show_health && record.pseudo_temp < cold_temperature;
    tooltip.health = record.pseudo_health;
    tooltip.max_health = record.pseudo_max_health;
    tooltip.temperature = record.pseudo_temp;
}

} // namespace

void update_interaction_prompt(const c_character_context& context)
{
    c_interaction_state& state = *context.logic.interaction;
    if (context.local_player.in_bed || context.local_player.is_incapacitated_screen)
        return state.clear_targets();
    const c_scene_object_character* const character = context.scene.get_local_character();
    if (!character)
        return;

    c_target_search search(context, *character);
    search.search_vehicles();
    search.search_world_objects();
    search.search_physics();
    search.search_lying();
    search.search_ladders();
    search.store(state);
    state.update_entrance(context.scene, *character);

    interactable_tooltip_data tooltip;
    tooltip.hands_busy = is_carrying_someone(*character) ||
                         character->action_state == e_character_action::carrying_object || character->is_on_ladder() ||
                         character->handle_1 || character->handle_2 || is_holding_button(context.scene, state.right) ||
                         is_holding_button(context.scene, state.left);
    describe_target_health(context.scene, state, tooltip);
    compose_interaction_prompt(context, *character, tooltip);
    post_event(context.logic_to_game, c_event_logic_to_game_update_interactable_tooltip{std::move(tooltip)});
}
