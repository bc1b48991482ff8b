// Whatever a script moves first releases its holder and what it holds, or takes it along.
#include "characters/character_actions.h"
#include "scripting/operators/script_operators.h"
#include "support/captured_log.h"
#include "support/live_world.h"
#include "support/vehicle_rig.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/propulsion/couplings/handle.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/sea_animals/animal.h"
#include "wildlife/wildlife_actions.h"
#include "world_objects/ropes/ropes.h"

#include <random>

namespace
{

using e_type = e_dynamic_object_type;

// One end of a link: an object or a vehicle.
struct c_end
{
    const c_pseudo_object* object = nullptr;
    const c_vehicle_record* vehicle = nullptr;
};

struct moved_links : live_world
{
    static constexpr mm_vec3i seat_voxel = {0, 1, 0}, hook_voxel = {4, 1, 0}, handle_voxel = {2, 1, 0};
    static constexpr double height = 5000; // everything is in free fall, far above the sea
    static constexpr double distance = 600;
    static constexpr float max_speed = 100; // meters per second

    moved_links() { player.sync_position = {0, height, 0}; }

    c_vehicle_record& spawn_raft(double x)
    {
        if (scene.tech_tree->definitions.empty())
            scene.tech_tree->load_definitions(files);
        c_vehicle_record& record = scene.vehicles->add_record(at(x, height, 0));
        const std::string design = vehicle_design()
                                       .fill({0, 0, 0}, {4, 0, 4})
                                       .add("seat_bed", seat_voxel)
                                       .add("handle", handle_voxel)
                                       .add("rope_hook", hook_voxel)
                                       .to_xml();
        EXPECT_TRUE(files.write_user_text_file_bin(get_vehicle_file_path(record.id), design.c_str()));
        wait_until_loaded(record);
        return record;
    }
    template <class component_type> component_type& get_part(const c_vehicle_record& record, const mm_vec3i& voxel)
    {
        return get_component<component_type>(*scene.local_vehicles->find_vehicle(record.id), voxel);
    }
    c_pseudo_object& spawn_dog()
    {
        c_pseudo_object& dog = *objects.spawn_creature(1, at(0, height + 1, 0), 18);
        objects.unregister_object(dog);
        objects.make_live(scene, dog);
        return dog;
    }
    c_pseudo_object& spawn_person()
    {
        c_pseudo_object& person = objects.spawn_character(at(1, height + 1, 0), e_char_type::npc, 0, 0, {});
        objects.unregister_object(person);
        objects.make_live(scene, person);
        return person;
    }
    c_pseudo_object& spawn_megalodon()
    {
        c_pseudo_object& animal = *objects.spawn_animal(11, at(0, height - 10, 0), 0);
        objects.unregister_object(animal);
        objects.make_live(scene, animal);
        return animal;
    }

    const c_pseudo_object& stick_bomb(const c_pseudo_object& target)
    {
        const c_pseudo_object& bomb =
            add(e_type::bomb, target.transform, [&](c_pseudo_object& record) { record.bomb_unique_id = target.id; });
        run(2);
        EXPECT_TRUE(bomb.live->movable->is_attached());
        return bomb;
    }

    mm_vec3d get_position(const c_end& end) const
    {
        return end.object ? end.object->get_position() : end.vehicle->get_position();
    }
    void move(const c_end& end, const mm_vec3d& offset = {distance, 0, 0})
    {
        const mm_vec3d target = get_position(end) + offset;
        if (end.object)
            script.set_object_pos(network, end.object->id, target);
        else
            ASSERT_TRUE(
                script.set_vehicle_pos(network, end.vehicle->id, at(target.x, target.y, target.z), /*is_safe*/ false));
    }
    float get_highest_speed() const
    {
        float highest = 0;
        const auto add_body = [&](const mm_physics_scene_object* body)
        { highest = std::max(highest, body ? vec3_length(body->linear_velocity) : 0); };
        for (const c_pseudo_object* const object : objects.live_objects)
            add_body(object->live->get_body());
        for (const auto& entry : scene.local_vehicles->entries)
            for (uint32_t i = 0; entry->is_ready() && i < entry->vehicle->bodies.size(); ++i)
                add_body(entry->vehicle->bodies[i]->physics_object);
        return highest;
    }
    void expect_calm()
    {
        float highest_speed = 0;
        for (int tick = 0; tick < 90; ++tick)
        {
            run(1);
            highest_speed = std::max(highest_speed, get_highest_speed());
        }
        EXPECT_LT(highest_speed, max_speed);
    }
    void clear()
    {
        for (const auto& record : scene.vehicles->records)
            record->request_removal();
        for (const auto& object : objects.objects)
            if (object.get() != player.character)
                object->mark_for_removal();
        scene.range_table->request_purge();
        ASSERT_TRUE(run_until([&] { return scene.vehicles->records.empty() && objects.objects.size() == 1; }));
    }

    c_script_operators script{scene};
};

struct link_case
{
    const char* name;
    std::function<std::pair<c_end, c_end>(moved_links&)> tie;
    bool goes_along = false; // the first end does if the second is moved
};

const link_case links[] = {
    {"a megalodon holds a ship",
     [](moved_links& world)
     {
         c_pseudo_object& animal = world.spawn_megalodon();
         const c_vehicle_record& ship = world.spawn_raft(0);
         animal_drag_vehicle(*world.scene.physics, *animal.live->animal, ship.id,
                             *world.scene.local_vehicles->find_vehicle(ship.id));
         EXPECT_TRUE(animal.live->animal->grab_constraint);
         return std::pair(c_end{&animal}, c_end{.vehicle = &ship});
     }},
    {"a megalodon holds a person",
     [](moved_links& world)
     {
         c_pseudo_object& animal = world.spawn_megalodon();
         c_pseudo_object& person = world.spawn_person();
         animal_carry_character(world.scene, *animal.live->animal, *person.get_character());
         return std::pair(c_end{&animal}, c_end{&person});
     }},
    {"a bomb sticks to a hull",
     [](moved_links& world)
     {
         const c_vehicle_record& ship = world.spawn_raft(0);
         const c_pseudo_object& bomb = world.add(e_type::bomb, ship.transform,
                                                 [&](c_pseudo_object& record)
                                                 {
                                                     record.bomb_vehicle_id = ship.id;
                                                     record.bomb_body_id = 1;
                                                     record.bomb_body_offset = {0, 0.25f, 0};
                                                 });
         world.run(2);
         EXPECT_TRUE(bomb.live->movable->is_attached());
         return std::pair(c_end{&bomb}, c_end{.vehicle = &ship});
     },
     true},
    {"a bomb sticks to a crate",
     [](moved_links& world)
     {
         const c_pseudo_object& crate = world.add(e_type::none, at(0, moved_links::height, 0));
         return std::pair(c_end{&world.stick_bomb(crate)}, c_end{&crate});
     },
     true},
    {"a bomb sticks to a person",
     [](moved_links& world)
     {
         const c_pseudo_object& person = world.spawn_person();
         return std::pair(c_end{&world.stick_bomb(person)}, c_end{&person});
     },
     true},
    {"a fire burns on a deck",
     [](moved_links& world)
     {
         const c_vehicle_record& ship = world.spawn_raft(0);
         const c_pseudo_object& fire = world.add(
             e_type::fire, ship.transform, [&](c_pseudo_object& record) { record.fire_vehicle_parent_id = ship.id; });
         return std::pair(c_end{&fire}, c_end{.vehicle = &ship});
     },
     true},
    {"a dog lies in a bed",
     [](moved_links& world)
     {
         const c_vehicle_record& ship = world.spawn_raft(0);
         c_pseudo_object& dog = world.spawn_dog();
         auto& seat = world.get_part<c_scene_vehicle_component_seat>(ship, moved_links::seat_voxel);
         EXPECT_TRUE(attach_creature_to_seat(*world.scene.physics, *dog.live->creature, seat));
         return std::pair(c_end{&dog}, c_end{.vehicle = &ship});
     }},
    {"a person lies in a bed",
     [](moved_links& world)
     {
         const c_vehicle_record& ship = world.spawn_raft(0);
         c_pseudo_object& person = world.spawn_person();
         auto& seat = world.get_part<c_scene_vehicle_component_seat>(ship, moved_links::seat_voxel);
         EXPECT_TRUE(attach_character_to_seat(*world.scene.physics, *person.get_character(), seat));
         return std::pair(c_end{&person}, c_end{.vehicle = &ship});
     }},
    {"a person is tethered to a handle",
     [](moved_links& world)
     {
         const c_vehicle_record& ship = world.spawn_raft(0);
         c_pseudo_object& person = world.spawn_person();
         auto& handle = world.get_part<c_scene_vehicle_component_handle>(ship, moved_links::handle_voxel);
         attach_character_to_handle_1(*world.scene.physics, *person.get_character(), handle);
         return std::pair(c_end{&person}, c_end{.vehicle = &ship});
     }},
    {"a dog has a crate in its mouth",
     [](moved_links& world)
     {
         c_pseudo_object& dog = world.spawn_dog();
         const c_pseudo_object& crate = world.add(e_type::none, at(0, moved_links::height + 2, 0));
         EXPECT_TRUE(creature_pickup_movable(*world.scene.physics, *dog.live->creature, *crate.live->movable));
         return std::pair(c_end{&dog}, c_end{&crate});
     }},
    {"a person carries a crate",
     [](moved_links& world)
     {
         c_pseudo_object& person = world.spawn_person();
         const c_pseudo_object& crate = world.add(e_type::none, at(1, moved_links::height + 2, 0));
         EXPECT_TRUE(pickup_movable(*world.scene.physics, *person.get_character(), *crate.live->movable, {}));
         return std::pair(c_end{&person}, c_end{&crate});
     }},
    {"a person carries a dog",
     [](moved_links& world)
     {
         c_pseudo_object& person = world.spawn_person();
         c_pseudo_object& dog = world.spawn_dog();
         EXPECT_TRUE(pickup_creature(*world.scene.physics, *person.get_character(), *dog.live->creature));
         return std::pair(c_end{&person}, c_end{&dog});
     }},
    {"a rope joins two ships",
     [](moved_links& world)
     {
         const c_vehicle_record& tug = world.spawn_raft(0);
         const c_vehicle_record& barge = world.spawn_raft(8);
         world.script.spawn_vehicle_rope({.vehicle_id = tug.id, .voxel = moved_links::hook_voxel},
                                         {.vehicle_id = barge.id, .voxel = moved_links::hook_voxel}, 10, 0);
         EXPECT_EQ(world.scene.ropes->active.size(), 1u);
         return std::pair(c_end{.vehicle = &tug}, c_end{.vehicle = &barge});
     }},
    {"a person holds a ship's rope",
     [](moved_links& world)
     {
         const c_vehicle_record& ship = world.spawn_raft(0);
         c_pseudo_object& person = world.spawn_person();
         auto& hook = world.get_part<c_scene_vehicle_component_rope_hook>(ship, moved_links::hook_voxel);
         EXPECT_TRUE(world.scene.ropes->create_held_rope(*world.scene.physics, hook,
                                                         {.character_id = person.id, .body = person.live->get_body()},
                                                         e_rope_type::rope, 0));
         return std::pair(c_end{&person}, c_end{.vehicle = &ship});
     }},
};

} // namespace

TEST_F(moved_links, are_released_or_taken_along)
{
    const captured_log log;
    for (const link_case& link : links)
        for (const bool moves_second : {false, true})
        {
            SCOPED_TRACE(std::string(link.name) + (moves_second ? ", the second is moved" : ", the first is moved"));
            const auto [first, second] = link.tie(*this);
            run(2);
            const c_end& moved = moves_second ? second : first;
            move(moved);
            if (moved.vehicle) // it is unloaded, and loaded again at its new place
            {
                ASSERT_TRUE(run_until([&] { return !scene.local_vehicles->find_vehicle(moved.vehicle->id); }));
                wait_until_loaded(*moved.vehicle);
            }
            expect_calm();
            const double apart = vec3d_distance(get_position(first), get_position(second));
            if (link.goes_along && moves_second)
                EXPECT_LT(apart, 10);
            else
                EXPECT_NEAR(apart, distance, 50);
            clear();
        }
    EXPECT_EQ(log.text().find("is released"), std::string::npos) << "nothing was left to the last resort:\n"
                                                                 << log.text();
}

// A script may prepare a place that no player is near. Streaming unloads what it has moved there up to a second later.
TEST_F(moved_links, whatever_is_moved_to_an_island_that_is_not_loaded_stays_above_it)
{
    scene.tiles->on_event_add_tile({9, 0}, false); // nothing loads it here
    scene.tiles->find_tile_at_index({9, 0})->name = "data/tiles/missing.xml";
    c_pseudo_object& dead = spawn_person();
    dead.pseudo_health = dead.pseudo_incapacitated_ticks = 0;
    const c_pseudo_object* const moved[] = {&spawn_dog(),
                                            &spawn_person(),
                                            &dead,
                                            &add(e_type::none, at(30, height, 0)),
                                            &add(e_type::loot, at(40, height, 0)),
                                            &add(e_type::drill_rod, at(50, height, 0))};
    run(70); // past a streaming search
    for (double x = 8900; const c_pseudo_object* const object : moved)
        script.set_object_pos(network, object->id, {x += 20, 20, 0});
    for (int tick = 0; tick < 70; ++tick)
    {
        run(1);
        for (const c_pseudo_object* const object : moved)
            ASSERT_NEAR(object->get_position().y, 20, 0.1) << static_cast<int>(object->type) << " in tick " << tick;
    }
    for (const c_pseudo_object* const object : moved)
        EXPECT_FALSE(object->live);
    clear();
}

// A boat that is put back to the start line must not sail on.
TEST_F(moved_links, whatever_is_moved_starts_at_rest)
{
    constexpr float fast = 8, slow = 2; // meters per second
    const c_vehicle_record& raft = spawn_raft(0);
    const c_pseudo_object* const fallen[] = {&spawn_dog(), &spawn_person(), &spawn_megalodon(),
                                             &add(e_type::none, at(30, height, 0)),
                                             &add(e_type::item, at(40, height, 0))};
    const auto get_speed = [](const mm_physics_scene_object& body) { return vec3_length(body.linear_velocity); };
    run(70);
    for (const c_pseudo_object* const object : fallen)
    {
        SCOPED_TRACE(static_cast<int>(object->type));
        EXPECT_GT(get_speed(*object->live->get_body()), fast);
        move({object});
        run(4);
        EXPECT_LT(get_speed(*object->live->get_body()), slow);
    }

    const auto get_raft_speed = [&] { return get_speed(*wait_until_loaded(raft).bodies[0]->physics_object); };
    EXPECT_GT(get_raft_speed(), fast);
    move({.vehicle = &raft});
    ASSERT_TRUE(run_until([&] { return !scene.local_vehicles->find_vehicle(raft.id); }));
    EXPECT_LT(get_raft_speed(), slow);
    clear();
}

// MOVED_LINKS_SEED repeats a run.
TEST_F(moved_links, stay_calm_in_any_order_of_moves)
{
    const char* const wanted_seed = std::getenv("MOVED_LINKS_SEED");
    const uint32_t seed = wanted_seed ? std::atoi(wanted_seed) : std::random_device()();
    std::printf("MOVED_LINKS_SEED=%u\n", seed);
    std::mt19937 random(seed);
    const captured_log log;
    for (int sequence = 0; sequence < 40 && !HasFailure(); ++sequence)
    {
        const link_case& link = links[random() % std::size(links)];
        const auto [first, second] = link.tie(*this);
        std::string moves = link.name;
        for (int i = 0; i < 6; ++i)
        {
            const bool moves_second = random() % 2 == 0;
            const double reach = std::array{5.0, 30.0, distance}[random() % 3]; // within a rope's length, or beyond
            const double angle = random() % 360 * (pi / 180);
            const int ticks = static_cast<int>(random() % 40);
            move(moves_second ? second : first, {reach * std::cos(angle), 0, reach * std::sin(angle)});
            moves += (moves_second ? "; the second by " : "; the first by ") + std::to_string(reach) + " m, then " +
                     std::to_string(ticks) + " ticks";
            float highest_speed = 0;
            for (int tick = 0; tick < ticks; ++tick)
            {
                run(1);
                highest_speed = std::max(highest_speed, get_highest_speed());
            }
            ASSERT_LT(highest_speed, max_speed) << moves;
        }
        clear();
    }
    EXPECT_EQ(log.text().find("is released"), std::string::npos) << log.text();
}

TEST_F(moved_links, end_calmly_when_either_side_is_despawned_or_unloaded)
{
    const captured_log log;
    for (const link_case& link : links)
        for (const char* const event : {"first despawns", "second despawns", "both unload"})
        {
            SCOPED_TRACE(std::string(link.name) + ", " + event);
            const auto [first, second] = link.tie(*this);
            run(2);
            const c_end& gone = *event == 'f' ? first : second;
            if (*event == 'b')
            {
                player.sync_position.x = 50000;
                ASSERT_TRUE(
                    run_until([&] { return scene.local_vehicles->entries.empty() && objects.live_objects.empty(); }));
                player.sync_position.x = 0;
            }
            else if (gone.object)
                script.despawn_object(gone.object->id, /*is_instant*/ true);
            else
                script.despawn_vehicle(network, gone.vehicle->id, /*is_instant*/ true);
            expect_calm();
            clear();
        }
    EXPECT_EQ(log.text().find("is released"), std::string::npos) << log.text();
}

// The last resort: something that moves a body directly has overlooked its joint.
TEST_F(moved_links, joint_whose_ends_are_torn_apart_is_released)
{
    const captured_log log;
    const c_pseudo_object& crate = add(e_type::none, at(0, height, 0));
    stick_bomb(crate);
    scene.physics->set_transform(crate.live->movable->body, at(distance, height, 0));
    run(30);
    EXPECT_LT(get_highest_speed(), max_speed);
    EXPECT_NE(log.text().find("A joint between"), std::string::npos);
}

TEST_F(moved_links, rope_waits_for_stored_vehicles_only_within_its_reach)
{
    for (const bool is_moved : {false, true})
    {
        const c_vehicle_record& tug = spawn_raft(0);
        const c_vehicle_record& barge = spawn_raft(8);
        script.spawn_vehicle_rope({.vehicle_id = tug.id, .voxel = hook_voxel},
                                  {.vehicle_id = barge.id, .voxel = hook_voxel}, 10, 0);
        ASSERT_EQ(scene.ropes->active.size(), 1u);
        player.sync_position.x = 50000;
        ASSERT_TRUE(run_until([&] { return scene.local_vehicles->entries.empty(); }));
        ASSERT_EQ(scene.ropes->inactive.size(), 1u);
        if (is_moved)
            move({.vehicle = &barge});
        player.sync_position.x = 0;
        wait_until_loaded(tug);
        wait_until_loaded(barge);
        for (int tick = 0; tick < 60; ++tick)
        {
            scene.ropes->update(*scene.physics, *scene.ocean, scene.local_vehicles->hulls);
            run(1);
            EXPECT_LT(get_highest_speed(), max_speed);
        }
        EXPECT_EQ(scene.ropes->active.size(), is_moved ? 0u : 1u);
        EXPECT_TRUE(scene.ropes->inactive.empty());
        clear();
    }
}

TEST_F(moved_links, scripts_rope_between_distant_stored_vehicles_is_dropped)
{
    const c_vehicle_record& tug = spawn_raft(0);
    const c_vehicle_record& barge = spawn_raft(distance);
    scene.ropes->add_pending_rope(tug.id, hook_voxel, barge.id, hook_voxel, e_rope_type::rope, 10);
    const captured_log log;
    scene.ropes->update(*scene.physics, *scene.ocean, scene.local_vehicles->hulls);
    EXPECT_TRUE(scene.ropes->active.empty() && scene.ropes->inactive.empty());
    EXPECT_NE(log.text().find("The rope between vehicles"), std::string::npos);
}
