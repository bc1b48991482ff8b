// docs/addons.md explains the numbers that functions take. Each line there comes from the lists of the program.
#include <fstream>

#include <gmock/gmock.h>

#include "audio/music_state.h"
#include "foundation/io/file_system.h"
#include "game_states/hud/hud_style.h"
#include "game_states/hud/ui_element_notification_system.h"
#include "platform/text/localization.h"
#include "serialisation/characters/character_visual_data.h"
#include "serialisation/characters/item_definition.h"
#include "ui/screens/map/map_view.h"
#include "vehicle/body/slots/fluid_contents.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "wildlife/creatures/creature_definition.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/ropes/ropes.h"

namespace
{

using numbered_names = std::vector<std::pair<int32_t, std::string>>;

template <class function> numbered_names name_numbers(int32_t first, int32_t count, function get_name)
{
    numbered_names list;
    for (int32_t number = first; number < first + count; ++number)
        if (const std::string name(mm_string(get_name(number)).view()); !name.empty())
            list.emplace_back(number, name);
    return list;
}

std::string format_numbers(const char* arguments, const numbered_names& list)
{
    std::string line = "- " + std::string(arguments) + ":";
    for (const auto& [number, name] : list)
        line += " " + std::to_string(number) + " " + name + (number == list.back().first ? "." : ",");
    return line;
}

std::string get_card_name(int32_t kind)
{
    const c_card_style style = get_card_style(kind);
    const std::pair<mm_color8, const char*> colors[] = {{ui_color::orange, "orange"},
                                                        {hud_color::yellow, "yellow"},
                                                        {ui_color::error, "red"},
                                                        {hud_color::green, "green"},
                                                        {hud_color::pink, "pink"}};
    for (const auto& [color, name] : colors)
        if (color == style.color)
            return std::string(name) + " \"" + style.icon + "\"";
    return "";
}

template <class type> int32_t number_of(type value)
{
    return static_cast<int32_t>(value);
}

// Returns "1 to 5, 29", for example.
std::string list_types(e_item_category category)
{
    const auto is_its = [&](size_t type)
    { return type < g_inventory_item_table.size() && g_inventory_item_table[type].category == category; };
    std::string list;
    for (size_t first = 1; first < g_inventory_item_table.size(); ++first)
    {
        if (!is_its(first))
            continue;
        size_t last = first;
        while (is_its(last + 1))
            ++last;
        list +=
            (list.empty() ? "" : ", ") + std::to_string(first) + (last > first ? " to " + std::to_string(last) : "");
        first = last;
    }
    return list;
}

} // namespace

TEST(addon_numbers, are_documented_as_the_program_uses_them)
{
    mm_file_system files;
    fill_localization_table(files);
    using objects = e_dynamic_object_type;
    using outfits = e_character_type;
    const auto get_object_name = [](int32_t type) { return get_dynamic_object_type_name(objects(type)); };
    const auto get_item_name = [](int32_t item) { return g_inventory_item_table[static_cast<size_t>(item)].name; };
    numbered_names spawnable = name_numbers(2, 55, get_object_name);
    for (const auto& [type, name] :
         std::initializer_list<std::pair<objects, const char*>>{{objects::flare, "flare"},
                                                                {objects::small_flare, "small flare"},
                                                                {objects::big_flare, "big flare"},
                                                                {objects::grenade, "grenade"},
                                                                {objects::volcanic_rock, "volcanic rock"},
                                                                {objects::glow_stick, "glow stick"}})
        spawnable.emplace_back(number_of(type), name);

    const std::string lines[] = {
        format_numbers("`notify`, type (color and icon)", name_numbers(0, 12, get_card_name)),
        "- `setAudioMood`, mood: 0 (calm) to " + std::to_string(c_music_state::max_mood) + " (most tense).",
        format_numbers("`addMapObject`, marker_type (icon)", name_numbers(0, 20, get_map_object_sprite)),
        format_numbers("`addMapLabel`, type (icon)", name_numbers(1, 14, get_map_label_sprite)),
        format_numbers("`spawnObject`, type", spawnable),
        format_numbers("`spawnCharacter`, outfit", {{number_of(outfits::none), "casual"},
                                                    {number_of(outfits::worker), "worker"},
                                                    {number_of(outfits::fishing), "fishing"},
                                                    {number_of(outfits::waiter), "waiter"},
                                                    {number_of(outfits::swimsuit), "swimsuit"},
                                                    {number_of(outfits::military), "military"},
                                                    {number_of(outfits::office), "office"},
                                                    {number_of(outfits::police), "police"},
                                                    {number_of(outfits::scientist), "scientist"},
                                                    {number_of(outfits::medical), "medical"},
                                                    {number_of(outfits::wetsuit), "wetsuit"},
                                                    {number_of(outfits::civilian), "civilian"}}),
        format_numbers("`spawnEquipment` and `setCharacterItem`, type",
                       name_numbers(1, c_item_data::item_count - 1, get_item_name)),
        "- `setCharacterItem`, types by slot: 1 takes " + list_types(e_item_category::large) + "; 10 takes " +
            list_types(e_item_category::outfit) + "; 2 to 9 take the others.",
        format_numbers("`spawnCreature`, type", name_numbers(0, creature_type_count, get_creature_type_name)),
        format_numbers("`setVehicleTank`, fluid", {{fluid_fresh_water, "fresh water"},
                                                   {fluid_diesel, "diesel"},
                                                   {fluid_jet_fuel, "jet fuel"},
                                                   {fluid_air, "air"},
                                                   {fluid_exhaust, "exhaust"},
                                                   {fluid_oil, "oil"},
                                                   {fluid_sea_water, "sea water"},
                                                   {fluid_steam, "steam"},
                                                   {fluid_slurry, "slurry"},
                                                   {fluid_saturated_slurry, "saturated slurry"}}),
        format_numbers("`setVehicleHopper`, resource",
                       name_numbers(0, c_vehicle_coal_island::material_count, get_resource_item_name)),
        format_numbers("`spawnVehicleRope`, type", {{number_of(e_rope_type::rope), "rope"},
                                                    {number_of(e_rope_type::hose), "hose"},
                                                    {number_of(e_rope_type::cable), "electric cable"}}),
    };
    std::ifstream file("docs/addons.md");
    const std::string document(std::istreambuf_iterator<char>(file), {});
    for (const std::string& line : lines)
        EXPECT_NE(document.find(line + "\n"), std::string::npos) << "docs/addons.md lacks:\n" << line;
}
