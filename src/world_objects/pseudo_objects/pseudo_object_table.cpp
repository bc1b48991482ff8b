#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <cfloat>
#include <cmath>
#include <map>
#include <tuple>
#include <vector>

#include "characters/character.h"
#include "foundation/clock.h"
#include "foundation/io/archive.h"
#include "foundation/io/xml_library.h"
#include "foundation/log.h"
#include "foundation/math/random.h"
#include "foundation/math/world_side.h"
#include "network/network_api.h"
#include "physics/overlap_groups.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "serialisation/characters/item_definition.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/creatures/creature_definition.h"
#include "wildlife/sea_animals/animal.h"
#include "wildlife/sea_animals/animal_type.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"

c_pseudo_object_table::c_pseudo_object_table() : tree({}, world_side, 4) {}

c_pseudo_object_table::~c_pseudo_object_table() = default;

uint32_t c_pseudo_object_table::lower_bound(uint32_t id) const
{
    return static_cast<uint32_t>(std::ranges::lower_bound(objects, id, {}, &c_pseudo_object::id) - objects.begin());
}

c_pseudo_object* c_pseudo_object_table::find_object(uint32_t id) const
{
    const uint32_t position = lower_bound(id);
    return position < objects.size() && objects[position]->id == id ? objects[position].get() : nullptr;
}

c_scene_object* c_pseudo_object_table::find_live_object(uint32_t id) const
{
    const c_pseudo_object* const object = find_object(id);
    return object && object->state == e_pseudo_object_state::live ? object->live->get_scene_object() : nullptr;
}

c_scene_object_character* c_pseudo_object_table::find_character(uint32_t id) const
{
    const c_pseudo_object* const object = find_object(id);
    return object ? object->get_character() : nullptr;
}

c_scene_object_animal* c_pseudo_object_table::find_animal(uint32_t id) const
{
    c_scene_object* const object = find_live_object(id);
    return object ? object->as_animal() : nullptr;
}

c_scene_object_creature* c_pseudo_object_table::find_creature(uint32_t id) const
{
    c_scene_object* const object = find_live_object(id);
    return object ? object->as_creature() : nullptr;
}

c_pseudo_object& c_pseudo_object_table::add_object(const mm_mat4d& transform, e_dynamic_object_type type)
{
    return *objects.push_back(std::make_unique<c_pseudo_object>(++object_counter, transform, type));
}

c_pseudo_object* c_pseudo_object_table::spawn_object(const mm_mat4d& transform, e_dynamic_object_type type)
{
    if (type < e_dynamic_object_type::none || type > e_dynamic_object_type::last)
        return nullptr;
    c_pseudo_object& object = add_object(transform, type);
    register_object(object);
    return &object;
}

c_pseudo_object& c_pseudo_object_table::spawn_character(const mm_mat4d& transform, e_char_type char_type,
                                                        int32_t char_outfit, uint32_t char_color_seed,
                                                        const mm_vec2& orientation)
{
    constexpr auto last_outfit = static_cast<int32_t>(e_character_type::civilian);
    c_pseudo_object& object = add_object(transform, e_dynamic_object_type::character);
    object.char_type = char_type;
    object.char_outfit = char_outfit >= 0 && char_outfit <= last_outfit ? char_outfit : 0;
    object.char_color_seed = char_color_seed;
    object.char_orientation = orientation;
    object.visual_data.is_male = mm_rand() % 2 == 1;
    const mm_vec3d& forward = transform.columns[2].xyz;
    object.char_tail_offset = {static_cast<float>(-forward.x), static_cast<float>(-forward.y),
                               static_cast<float>(-forward.z)};
    register_object(object);
    return object;
}

static float limit_living_scale(float scale, float smallest, float largest)
{
    return scale > 0 ? clamped(scale, smallest, largest) : 1; // also for a scale that isn't a number
}

c_pseudo_object* c_pseudo_object_table::spawn_animal(float scale, const mm_mat4d& transform, int32_t kind)
{
    using enum e_animal_descriptor_type;
    const auto type = static_cast<e_animal_descriptor_type>(kind);
    if (!is_animal_kind(kind))
        return nullptr;
    scale = limit_living_scale(scale, c_scene_object_animal::min_scale, c_scene_object_animal::max_scale);
    float health = scale * (type == whale ? 5000 : type == kraken ? 40000 : 500);
    if (type == shark && scale > 10)
        health *= 5;

    c_pseudo_object& object = add_object(transform, e_dynamic_object_type::animal);
    object.pseudo_health = object.pseudo_max_health = object.base_health = health;
    object.animal_type = kind;
    object.animal_scale = scale;
    register_object(object);
    return &object;
}

c_pseudo_object* c_pseudo_object_table::spawn_creature(float scale, const mm_mat4d& transform, int32_t creature_type)
{
    const c_creature_definition* const definition = get_creature_definition(creature_type);
    if (!definition)
        return nullptr;
    c_pseudo_object* const object = spawn_object(transform, e_dynamic_object_type::creature);
    object->creature_type = creature_type;
    object->creature_scale =
        limit_living_scale(scale, c_scene_object_creature::min_scale, c_scene_object_creature::max_scale);
    object->pseudo_health = object->pseudo_max_health = object->base_health =
        definition->health * 100 * object->creature_scale;
    return object;
}

void c_pseudo_object_table::register_object(c_pseudo_object& object)
{
    constexpr mm_vec3d reach = {10, 10, 10};
    const mm_vec3d& position = object.get_position();
    object.octree_leaf = tree.insert(position - reach, position + reach, &object);
}

void c_pseudo_object_table::unregister_object(c_pseudo_object& object)
{
    if (object.octree_leaf)
        tree.remove(std::exchange(object.octree_leaf, nullptr));
}

void c_pseudo_object_table::move_object(c_pseudo_object& object, const mm_vec3d& position)
{
    const bool is_registered = object.octree_leaf != nullptr;
    unregister_object(object);
    object.transform.columns[3].xyz = position;
    if (is_registered)
        register_object(object);
}

// Drill rods are lowered into the ground. Bombs and fires are placed on something, and sea animals swim.
static bool belongs_above_ground(e_dynamic_object_type type)
{
    using enum e_dynamic_object_type;
    return type != drill_rod && type != bomb && type != fire && type != animal;
}

void c_pseudo_object_table::register_all()
{
    constexpr uint32_t time_to_return = 5 * 60 * 60; // ticks after the start that players keep their seat
    for (const std::unique_ptr<c_pseudo_object>& object : objects)
    {
        object->is_restored = g_is_server && belongs_above_ground(object->type);
        if (g_is_server && object->type == e_dynamic_object_type::character)
        {
            if (object->char_steam_id != UINT64_MAX && object->attach_state.vehicle_seat.is_attached)
                object->leave_seat_tick = time_to_return;
            if (object->char_type == e_char_type::player)
            {
                object->char_type = e_char_type::npc;
                object->visual_data.hat_mesh_override = {}; // a player who still sits when they return gets it again
                c_item_data& held = object->inventory.get_active_item(/*ignore_override*/ true);
                if (!(get_item_definition(held.item).flags & item_works_when_put_away))
                    held.is_active = false; // the player may have held the trigger during the save
            }
            object->char_network_peer_id = c_pseudo_object::no_peer; // another player has that id in this session
        }
        unregister_object(*object);
        register_object(*object);
    }
}

void c_pseudo_object_table::make_live(c_scene& scene, c_pseudo_object& object)
{
    mm_assert(!object.octree_leaf && object.state != e_pseudo_object_state::live);
    object.spawn_scene_objects(scene);
    object.state = e_pseudo_object_state::live;
    live_objects.push_back(&object);
}

void c_pseudo_object_table::make_live_on_client(c_scene& scene, c_pseudo_object& object)
{
    if (!g_is_server && object.state == e_pseudo_object_state::dormant)
        make_live(scene, object);
}

void c_pseudo_object_table::query_box(mm_ring_queue<c_pseudo_object*>& result, const mm_vec3d& min,
                                      const mm_vec3d& max) const
{
    mm_ring_queue<mm_loose_octree<c_pseudo_object*>::item*> found;
    tree.query_box(found, min, max);
    for (const auto* item : found)
        result.push_back(item->payload);
}

void c_pseudo_object_table::remove_object(c_scene& scene, uint32_t id)
{
    const uint32_t position = lower_bound(id);
    if (position >= objects.size() || objects[position]->id != id)
        return;
    c_pseudo_object& object = *objects[position];
    live_objects.remove_value(&object);
    unregister_object(object);
    object.mark_for_removal();
    object.destroy_scene_objects(scene);
    objects.remove_at(position);
}

// Each contact costs time in every physics step. So pieces of equipment that lie or float in a heap pass through each
// other. Lumps of coal and ore don't, because a ship may carry hundreds of them in its hold.
static void thin_out_heaps(const mm_ring_queue<c_pseudo_object*>& live_objects, mm_physics_scene& physics)
{
    constexpr double cell_size = 4; // meters
    constexpr uint32_t most = 32, least = 16;
    const auto get_cell = [](const c_pseudo_object& object)
    {
        const mm_vec3d cell = object.get_position() / cell_size;
        return std::tuple(std::floor(cell.x), std::floor(cell.y), std::floor(cell.z));
    };
    std::vector<c_pseudo_object*> equipment;
    std::map<std::tuple<double, double, double>, uint32_t> counts;
    for (c_pseudo_object* const object : live_objects)
        if (object->type == e_dynamic_object_type::item && object->live->movable &&
            object->item.item != c_item_data::inventory_equipment_coal)
        {
            equipment.push_back(object);
            ++counts[get_cell(*object)];
        }
    for (const c_pseudo_object* const object : equipment)
    {
        mm_physics_scene_object* const body = object->live->movable->body;
        const int32_t group = counts[get_cell(*object)] > (body->overlap_group == heap_overlap_group ? least : most)
                                  ? heap_overlap_group
                                  : 0;
        if (body->overlap_group != group)
            physics.set_overlap_group(body, group);
    }
}

void c_pseudo_object_table::update_live_objects(c_scene& scene, mm_network_api& network)
{
    constexpr uint32_t ticks_between_heap_checks = 60;
    if (network.network_tick % ticks_between_heap_checks == 0)
        thin_out_heaps(live_objects, *scene.physics);
    scene.local_vehicles->collect_burning_bodies(); // once for all characters
    uint64_t mark = get_rough_thread_time_nanoseconds();
    for (uint32_t i = 0; i < live_objects.size(); ++i)
    {
        c_pseudo_object& object = *live_objects[i];
        object.tick(scene, network);
        const uint64_t now = get_rough_thread_time_nanoseconds();
        object.tick_time += now - std::exchange(mark, now);
    }
    attach_pending_bombs(scene);
}

static void attach_object_to_vehicle(c_scene& scene, const c_pseudo_object& bomb)
{
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(bomb.bomb_vehicle_id);
    const c_scene_vehicle_body* const body = vehicle ? vehicle->find_body_by_id(bomb.bomb_body_id) : nullptr;
    if (!body || !body->physics_object)
        return;
    mm_physics_scene_object* const part =
        bomb.bomb_component ? body->find_component_object(bomb.bomb_component_voxel) : nullptr;
    mm_physics_scene_object& holder = part ? *part : *body->physics_object;
    bomb.live->set_position(*scene.physics, holder.transform * vec3d_init_from_vec3(bomb.bomb_body_offset));
    bomb.live->movable->attach(*scene.physics, holder);
}

static mm_physics_scene_object* find_nearest_link(const c_ragdoll& ragdoll, const mm_vec3d& point)
{
    mm_physics_scene_object* nearest = nullptr;
    double least_distance = DBL_MAX;
    for (const c_ragdoll::link& link : ragdoll.links)
    {
        const double half_height = link.body->height / 2;
        mm_vec3d offset = mat4d_inverse_transform_point(link.body->transform, point);
        offset.y -= clamped(offset.y, -half_height, half_height);
        const double distance = vec3d_length(offset) - link.body->radius;
        if (distance < least_distance)
        {
            least_distance = distance;
            nearest = link.body;
        }
    }
    return nearest;
}

static mm_physics_scene_object* find_bomb_holder(c_scene_object& holder, const mm_vec3d& bomb)
{
    if (const c_scene_object_movable* const movable = holder.as_movable())
        return movable->body;
    if (const c_scene_object_character* const character = holder.as_character())
        return character->capsule;
    if (const c_scene_object_creature* const creature = holder.as_creature())
        return creature->body;
    const c_scene_object_animal* const animal = holder.as_animal();
    if (animal && animal->is_kraken())
        return find_nearest_link(animal->ragdoll.parts, bomb);
    return animal ? animal->body : nullptr;
}

static void attach_object_to_object(c_scene& scene, const c_pseudo_object& bomb)
{
    c_scene_object* const object =
        bomb.bomb_unique_id != bomb.id ? scene.dynamics->find_live_object(bomb.bomb_unique_id) : nullptr;
    mm_physics_scene_object* const holder = object ? find_bomb_holder(*object, bomb.get_position()) : nullptr;
    if (!holder)
        return;
    constexpr double max_distance = 50; // meters; krakens are that large
    const mm_vec3d& middle = mat4d_get_translation(holder->transform);
    if (vec3d_distance(bomb.get_position(), middle) > max_distance) // one of them was moved while it wasn't loaded
        bomb.live->set_position(*scene.physics, middle);
    bomb.live->movable->attach(*scene.physics, *holder);
}

// Runs every tick, because a bomb's holder may be loaded later than the bomb, or return after being unloaded.
void c_pseudo_object_table::attach_pending_bombs(c_scene& scene)
{
    for (const c_pseudo_object* const object : live_objects)
    {
        if (object->type != e_dynamic_object_type::bomb || object->marked_for_removal || !object->live->movable ||
            object->live->movable->is_attached())
            continue;
        if (object->is_bomb_on_vehicle())
            attach_object_to_vehicle(scene, *object);
        else
            attach_object_to_object(scene, *object);
    }
}

static void read_object(c_pseudo_object& object, const mm_buffer& data)
{
    mm_archive archive(e_archive_format::binary, false);
    archive.load_buffer(data);
    object.serialize(archive);
}

c_pseudo_object& c_pseudo_object_table::apply_object_data(uint32_t id, const mm_buffer& data)
{
    if (c_pseudo_object* known = find_object(id))
        return *known;
    auto object = std::make_unique<c_pseudo_object>();
    read_object(*object, data);
    object->id = id;
    c_pseudo_object& added = *object;
    objects.push_back(std::move(object));
    for (uint32_t i = objects.size() - 1; i > 0 && objects[i - 1]->id > id; --i)
        std::swap(objects[i - 1], objects[i]);
    object_counter = std::max(object_counter, id);
    if (g_is_server)
        register_object(added);
    return added;
}

void c_pseudo_object_table::read_object_data(uint32_t id, const mm_buffer& data)
{
    if (c_pseudo_object* object = find_object(id))
    {
        const e_dynamic_object_type type = object->type;
        read_object(*object, data);
        object->id = id;
        object->type = type; // its live parts depend on it
    }
}

void c_pseudo_object_table::apply_physics_sync(mm_physics_scene& physics, const c_vehicle_local_container& vehicles,
                                               uint32_t id, const mm_buffer& state)
{
    const c_pseudo_object* const object = find_object(id);
    if (!object || !object->live)
        return;
    mm_archive archive(e_archive_format::binary, false);
    archive.load_buffer(state);
    object->live->serialize_state(archive, physics);
    if (c_scene_object_character* const character = object->live->character.get())
        character->move_received_state(physics, vehicles.get_way_aboard(*character->get_body()));
    else if (const c_scene_object_movable* const movable = object->live->movable.get())
        physics.move_by(movable->body, vehicles.get_way_aboard(*movable->body));
}

static void copy_element(mm_xml_document& document, mm_xml_node* target, const mm_xml_node& source)
{
    for (const auto* field = source.first_attribute(); field; field = field->next_attribute())
    {
        mm_string value(field->value());
        document.serialize_string(target, field->name(), value, "", /*skip*/ false);
    }
    for (const mm_xml_node* child = source.first_node(); child; child = child->next_sibling())
    {
        if (child->type() == rapidxml::node_element) // saves hold no text between elements
            copy_element(document, document.append_child(target, child->name()), *child);
    }
}

static void write_kept_object(mm_archive& archive, const mm_string& text)
{
    mm_xml_document kept(false);
    if (kept.parse_text(text))
        copy_element(*archive.get_xml_document(), archive.node(), *mm_xml_document::first_child(kept.root()));
}

void c_pseudo_object_table::serialize(mm_archive& archive)
{
    archive.serialize("object_counter", object_counter);
    if (archive.is_writing())
    {
        mm_ring_queue<c_pseudo_object*> kept;
        for (const std::unique_ptr<c_pseudo_object>& object : objects)
        {
            if (archive.is_binary() || !object->is_marked_for_removal())
                kept.push_back(object.get());
        }
        archive.serialize_items("pseudo_data", "object",
                                kept.size() + (archive.is_binary() ? 0 : unknown_objects.size()),
                                [&](uint32_t i)
                                {
                                    if (i < kept.size())
                                        kept[i]->serialize(archive);
                                    else
                                        write_kept_object(archive, unknown_objects[i - kept.size()]);
                                });
        return;
    }

    for (const std::unique_ptr<c_pseudo_object>& object : objects)
        unregister_object(*object);
    live_objects.clear();
    objects.clear();
    unknown_objects.clear();
    archive.serialize_items("pseudo_data", "object", 0,
                            [&](uint32_t)
                            {
                                auto object = std::make_unique<c_pseudo_object>();
                                object->serialize(archive);
                                if (archive.is_binary() || !object->is_marked_for_removal())
                                    return void(objects.push_back(std::move(object)));
                                mm_xml_document kept(true);
                                copy_element(kept, kept.append_child(kept.root(), "object"), *archive.node());
                                mm_string text;
                                kept.print(text, false);
                                unknown_objects.push_back(std::move(text));
                            });
    if (!unknown_objects.empty())
        log_line("Objects of unknown kinds: %u. They are missing from the world, but stay in its save.",
                 unknown_objects.size());
    sort_after_load();
}

// Lookups need unique ascending ids, and new ids must be unused. Records with a duplicate or unusable id get new ids
// after the highest usable one.
void c_pseudo_object_table::sort_after_load()
{
    constexpr uint32_t highest_usable = UINT32_MAX / 2; // leaves the other half for new objects
    std::stable_sort(objects.begin(), objects.end(), [](const auto& a, const auto& b) { return a->id < b->id; });
    if (object_counter > highest_usable)
        object_counter = 0;

    mm_ring_queue<std::unique_ptr<c_pseudo_object>> without_id;
    mm_ring_queue<std::unique_ptr<c_pseudo_object>> sorted;
    for (std::unique_ptr<c_pseudo_object>& object : objects)
    {
        const bool is_usable =
            object->id != 0 && object->id <= highest_usable && (sorted.empty() || sorted.back()->id != object->id);
        (is_usable ? sorted : without_id).push_back(std::move(object));
    }
    if (!sorted.empty())
        object_counter = std::max(object_counter, sorted.back()->id);
    for (std::unique_ptr<c_pseudo_object>& object : without_id)
    {
        object->id = ++object_counter;
        sorted.push_back(std::move(object));
    }
    objects = std::move(sorted);
}
