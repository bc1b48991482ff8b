#include "foundation/io/archive.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "support/values.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <lauxlib.h>
#include <lua.h>

namespace
{

mm_string to_xml(c_pseudo_object_table& table)
{
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("dynamics", table);
    mm_string text;
    archive.get_output_text(text, false);
    return text;
}

void read_xml(c_pseudo_object_table& table, const mm_string& text)
{
    mm_archive archive(e_archive_format::xml, false);
    ASSERT_TRUE(archive.load_text(text));
    archive.serialize("dynamics", table);
}

} // namespace

TEST(pseudo_objects, save_keeps_the_fields_of_each_type)
{
    c_pseudo_object_table table;
    c_pseudo_object& character = table.spawn_character(at(1, 2, 3), e_char_type::npc, 4, 5, {0.5f, 0.25f});
    character.network_name = "Ada";
    character.pseudo_health = 12;
    character.attach_state.vehicle_seat = {7, 1, {1, 2, 3}, true};
    character.set_inventory_item(10, {.item = c_item_data::inventory_outfit_parachute});
    c_pseudo_object& fire = *table.spawn_object(at(0, 0, 0), e_dynamic_object_type::fire);
    fire.pseudo_health = 3; // not saved for a fire
    fire.fire_size = 9;
    c_pseudo_object& creature = *table.spawn_creature(1, at(0, 0, 0), 3);
    creature.network_name = "Rex";
    table.spawn_object(at(0, 0, 0), e_dynamic_object_type::item)->mark_for_removal();
    const mm_string saved = to_xml(table);

    c_pseudo_object_table loaded;
    read_xml(loaded, saved);
    ASSERT_EQ(loaded.objects.size(), 3u);
    const c_pseudo_object& same = *loaded.find_object(character.id);
    EXPECT_EQ(same.transform, character.transform);
    EXPECT_EQ(same.network_name, "Ada");
    EXPECT_EQ(same.pseudo_health, 12);
    EXPECT_EQ(same.attach_state, character.attach_state);
    EXPECT_EQ(same.visual_data.special_outfit_mesh, character.visual_data.special_outfit_mesh);
    EXPECT_EQ(same.inventory, character.inventory);
    EXPECT_EQ(loaded.find_object(fire.id)->fire_size, 9);
    EXPECT_EQ(loaded.find_object(fire.id)->pseudo_health, 100);
    EXPECT_EQ(loaded.find_object(creature.id)->network_name, "Rex");
    EXPECT_EQ(to_xml(loaded), saved);
}

TEST(pseudo_objects, read_defaults_differ_from_constructor_defaults)
{
    c_pseudo_object_table table;
    read_xml(table, "<dynamics><pseudo_data><object type=\"1\" id=\"4\"/></pseudo_data></dynamics>");
    const c_pseudo_object& object = *table.find_object(4);
    EXPECT_EQ(object.flare_color, (mm_color8{255, 255, 255, 255}));
    EXPECT_EQ(object.char_type, e_char_type::player);
    EXPECT_EQ(object.pseudo_temp, 37);
    EXPECT_EQ(c_pseudo_object().pseudo_temp, 15);
}

// For any file content, every id must be found afterwards, and a new object must get an unused id.
TEST(pseudo_objects, get_usable_ids_from_every_file)
{
    for (const char* file : {
             "<object id=\"9\"/><object id=\"2\"/><object id=\"9\"/><object id=\"9\"/>",
             "<object/><object id=\"0\"/><object id=\"4294967295\"/>",
             "<object id=\"2147483647\"/><object id=\"2147483648\"/>",
         })
    {
        c_pseudo_object_table table;
        table.add_object({}, e_dynamic_object_type::none);
        read_xml(table, mm_string("<dynamics object_counter=\"4294967295\"><pseudo_data>") + file +
                            "</pseudo_data></dynamics>");
        ASSERT_GE(table.objects.size(), 2u) << file;
        const uint32_t added = table.add_object({}, e_dynamic_object_type::none).id;
        for (uint32_t i = 0; i < table.objects.size(); ++i)
        {
            EXPECT_EQ(table.find_object(table.objects[i]->id), table.objects[i].get()) << file;
            EXPECT_LE(table.objects[i]->id, added) << file;
        }
    }
}

TEST(pseudo_objects, characters_from_a_save_belong_to_no_connected_player)
{
    c_pseudo_object_table table;
    c_pseudo_object& character = table.spawn_character(at(1, 2, 3), e_char_type::player, 0, 0, {});
    character.char_network_peer_id = 1;
    c_character_inventory& inventory = character.inventory;
    inventory.slots[1] = {.item = c_item_data::inventory_equipment_fire_extinguisher, .is_active = true};
    inventory.active_item_index = 1;
    inventory.get_outfit_item() = {.item = c_item_data::inventory_outfit_parachute, .is_active = true};
    g_is_server = true;
    table.register_all();
    g_is_server = false;
    EXPECT_EQ(character.char_type, e_char_type::npc);
    EXPECT_EQ(character.char_network_peer_id, c_pseudo_object::no_peer);
    EXPECT_FALSE(inventory.slots[1].is_active);
    EXPECT_TRUE(inventory.get_outfit_item().is_active) << "an open parachute stays open";
}

TEST(pseudo_objects, spawn_health_follows_kind_and_scale)
{
    c_pseudo_object_table table;
    EXPECT_EQ(table.spawn_creature(1, {}, -1), nullptr);
    EXPECT_EQ(table.spawn_creature(1, {}, 105), nullptr);
    EXPECT_EQ(table.object_counter, 0u);
    const std::pair<const c_pseudo_object*, float> cases[] = {
        {table.spawn_animal(10, {}, 0), 5000},     {table.spawn_animal(12, {}, 0), 30'000},
        {table.spawn_animal(0.5f, {}, 4), 20'000}, {table.spawn_animal(1e9f, {}, 1), 500'000},
        {table.spawn_animal(NAN, {}, 1), 5000},    {table.spawn_creature(2, {}, 3), 700},
        {table.spawn_creature(1, {}, 4), 20},      {table.spawn_creature(-1, {}, 64), 100},
        {table.spawn_creature(0.1f, {}, 64), 100}, {table.spawn_creature(1e9f, {}, 104), 150}};
    for (const auto& [object, health] : cases)
    {
        EXPECT_FLOAT_EQ(object->pseudo_health, health) << object->id;
        EXPECT_TRUE(object->pseudo_max_health == object->pseudo_health && object->octree_leaf) << object->id;
    }
}

TEST(pseudo_objects, of_unknown_kinds_stay_in_the_save)
{
    const auto is_unknown = [](const mm_string& attributes)
    {
        const mm_string object = "<object id=\"1\" " + attributes + "><new_part name=\"a &amp; &lt;b&gt;\"/></object>";
        c_pseudo_object_table table;
        read_xml(table, "<dynamics><pseudo_data>" + object + "</pseudo_data></dynamics>");
        const bool is_kept = to_xml(table).view().find(object.view()) != std::string_view::npos;
        EXPECT_NE(is_kept, table.find_object(1) != nullptr) << attributes.c_str();
        return is_kept;
    };
    EXPECT_FALSE(is_unknown("type=\"73\""));
    EXPECT_TRUE(is_unknown("type=\"74\""));
    EXPECT_TRUE(is_unknown("type=\"-1\""));
    EXPECT_TRUE(is_unknown("type=\"59\" animal_type=\"2\""));
    EXPECT_TRUE(is_unknown("type=\"61\""));
    EXPECT_FALSE(is_unknown("type=\"72\" creature_type=\"104\""));
    EXPECT_TRUE(is_unknown("type=\"72\" creature_type=\"105\""));

    c_pseudo_object_table table;
    EXPECT_EQ(table.spawn_object({}, e_dynamic_object_type(74)), nullptr);
    EXPECT_EQ(table.spawn_animal(1, {}, 2), nullptr);
    EXPECT_EQ(table.object_counter, 0u);
}

TEST(pseudo_objects, dormant_objects_are_found_by_position)
{
    c_scene scene;
    c_pseudo_object_table& table = *scene.dynamics;
    c_pseudo_object& object = *table.spawn_object(at(100, 0, 0), e_dynamic_object_type::loot);
    const auto count_near = [&](double x)
    {
        mm_ring_queue<c_pseudo_object*> found;
        table.query_box(found, {x - 1, -1, -1}, {x + 1, 1, 1});
        return found.size();
    };
    EXPECT_EQ(count_near(111), 1u);
    EXPECT_EQ(count_near(112), 0u);

    table.unregister_object(object);
    table.make_live(scene, object);
    EXPECT_EQ(count_near(100), 0u);

    table.remove_object(scene, object.id);
    EXPECT_TRUE(table.live_objects.empty());
    EXPECT_EQ(table.add_object({}, e_dynamic_object_type::none).id, 2u) << "ids are never used again";
}

TEST(pseudo_objects, removal_switches_the_beacon_off)
{
    c_scene scene;
    const mm_shared_ptr<c_scene_transponder> beacon(new c_scene_transponder);
    scene.dynamics->add_object({}, e_dynamic_object_type::item).item_beacon = beacon;
    scene.dynamics->remove_object(scene, 1);
    EXPECT_FALSE(beacon->is_transmitting);
}

TEST(pseudo_objects, drill_segments_are_clamped)
{
    c_pseudo_object_table table;
    read_xml(table, R"(<dynamics><pseudo_data><object type="73" id="1" drill_segments="4000000000"/>
                       <object type="73" id="2" drill_segments="0"/></pseudo_data></dynamics>)");
    EXPECT_EQ(table.find_object(1)->drill_segments, c_pseudo_object::max_drill_segments);
    EXPECT_EQ(table.find_object(2)->drill_segments, 1u);
}

TEST(pseudo_objects, arrive_at_a_client_in_any_order)
{
    c_pseudo_object_table server;
    for (int i = 0; i < 3; ++i)
        server.add_object(at(i, 0, 0), e_dynamic_object_type::loot);

    c_pseudo_object_table client;
    for (const uint32_t id : {3, 1, 2})
        client.apply_object_data(id, pseudo_object_to_buffer(*server.find_object(id)));
    c_pseudo_object& object = *server.find_object(2);
    object.loot_type = 1;
    client.apply_object_data(2, pseudo_object_to_buffer(object));
    EXPECT_EQ(client.find_object(2)->loot_type, 0) << "one that is known stays as it is";
    client.read_object_data(2, pseudo_object_to_buffer(object));
    EXPECT_EQ(client.find_object(2)->loot_type, 1);
    EXPECT_EQ(client.find_object(2)->get_position().x, 1);
    object.type = e_dynamic_object_type::fire;
    client.read_object_data(2, pseudo_object_to_buffer(object));
    EXPECT_EQ(client.find_object(2)->type, e_dynamic_object_type::loot) << "the live parts are those of the first type";
}

TEST(pseudo_objects, push_their_data_to_lua)
{
    lua_State* lua = luaL_newstate();
    c_pseudo_object object(1, {}, e_dynamic_object_type::character);
    const auto get = [&](const char* name)
    {
        object.push_object_data(lua);
        lua_getfield(lua, -1, name);
        mm_string text = luaL_tolstring(lua, -1, nullptr);
        lua_settop(lua, 0);
        return text;
    };
    EXPECT_EQ(get("object_type"), "1.0");
    EXPECT_EQ(get("creature_type"), "28");
    EXPECT_EQ(get("incapacitated"), "false");
    object.pseudo_incapacitated_ticks = 35999;
    EXPECT_EQ(get("incapacitated"), "true");
    object.pseudo_incapacitated_ticks = 0;
    EXPECT_EQ(get("incapacitated"), "false");
    EXPECT_EQ(get("dead"), "true");
    object.char_type = e_char_type::inactive_npc;
    EXPECT_EQ(get("interactable"), "false");
    EXPECT_EQ(get("interactible"), "false");
    lua_close(lua);
}
