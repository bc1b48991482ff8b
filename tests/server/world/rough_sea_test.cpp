// What floats in a tsunami or a whirlpool stays on its surface, so nobody loses it.
#include "characters/character.h"
#include "environment/ocean/scene_ocean.h"
#include "server/addons/script_session.h"
#include "server/world/world_session.h"
#include "wildlife/creatures/creature.h"

namespace
{
class rough_sea_slow : public world_session
{
protected:
    static constexpr int32_t dog = 28;

    rough_sea_slow() { connect_addon(*this, addon); }

    // Puts things of all kinds into the sea, and returns the body that each has on the server.
    std::map<std::string, std::function<mm_vec3d()>> add_floating_things()
    {
        std::map<std::string, std::function<mm_vec3d()>> things;
        const auto next_place = [&] {
            return placed_at(sea + mm_vec3d{6.0 * double(things.size() % 4), 0, 6.0 * double(things.size() / 4)});
        };
        const auto add_object = [&](const char* name, c_pseudo_object& object)
        {
            wait_until_live(object);
            things[name] = [&object] { return mat4d_get_translation(object.live->get_body()->transform); };
        };
        const auto add_hull = [&](const char* name, int width, int height, int length)
        {
            const uint32_t id = add_vehicle(hollow_box(width, height, length), mat4d_get_translation(next_place()));
            things[name] = [this, id] { return mat4d_get_translation(get_body(id).transform); };
        };
        for (const auto& [name, type] : {std::pair{"crate", 2}, {"ball", 4}, {"book", 10}, {"lifebuoy", 26}})
            add_object(name, *objects.spawn_object(next_place(), static_cast<e_dynamic_object_type>(type)));
        add_object("survivor", objects.spawn_character(next_place(), e_char_type::npc, 0, 0, {}));
        c_pseudo_object& body = objects.spawn_character(next_place(), e_char_type::npc, 0, 0, {});
        add_object("body", body);
        body.pseudo_health = 0;
        add_object("dog", *objects.spawn_creature(1, next_place(), dog));
        add_hull("block", 1, 1, 1);
        add_hull("plank", 1, 1, 6);
        add_hull("box", 4, 4, 4);
        add_hull("boat", 10, 8, 24);
        run(300);
        return things;
    }

    test_addon addon{*scene.scripts};
};
} // namespace

TEST_F(rough_sea_slow, keeps_floating_things_on_its_surface)
{
    const auto things = add_floating_things();
    const struct
    {
        const char *start, *magnitude;
        double distance; // of the origin
        int seconds;     // until it ends
    } waves[] = {{"server.spawnWhirlpool", "0.2", 100, 60},
                 {"server.spawnTsunami", "0.4", 400, 60},
                 {"server.spawnWhirlpool", "1", 100, 60}};
    for (const auto& wave : waves)
    {
        SCOPED_TRACE(std::string(wave.start) + " " + wave.magnitude);
        const mm_vec3d start = things.at("boat")();
        ASSERT_EQ(evaluate_on_server(*this, addon,
                                     std::string(wave.start) + "(matrix.translation(" +
                                         std::to_string(start.x + wave.distance) + ", 0, " + std::to_string(start.z) +
                                         "), " + wave.magnitude + ")"),
                  "true");
        std::map<std::string, double> deepest;
        for (int tick = 0; tick < (wave.seconds + 35) * 60; ++tick)
        {
            if (tick == wave.seconds * 60)
            {
                scene.ocean->cancel_tsunami();
                seen().ocean->cancel_tsunami();
            }
            run(1);
            for (const auto& [name, get_place] : things)
                deepest[name] = std::max(deepest[name], scene.ocean->get_surface_height(get_place()) - get_place().y);
        }
        for (const auto& [name, depth] : deepest)
            EXPECT_LT(depth, 3) << name;
        EXPECT_TRUE(scene.ocean->can_start_tsunami(0.1f));
    }
}
