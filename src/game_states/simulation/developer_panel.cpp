#include "game_states/simulation/developer_panel.h"

#include <span>

#include "game_states/simulation/simulation_actions.h"

struct c_developer_option
{
    const char* name;
    uint32_t value;
};

// clang-format off
static constexpr c_developer_option component_options[] = {
    {"block", 0}, {"seat", 1}, {"force emitter", 2}, {"buoyancy", 3}, {"wheel", 4}, {"wheel (advanced)", 41},
    {"engine", 5}, {"transmission", 6}, {"multibody", 7}, {"button", 8}, {"basic", 9}, {"light", 10},
    {"dynamic light", 11}, {"basic_dynamic", 12}, {"door", 13}, {"gyro", 14},
    {"multibody torque joint (deprecated)", 15}, {"logic gate", 16}, {"connector", 17}, {"rudder", 18},
    {"ladder", 19}, {"winch", 20}, {"indicator", 21}, {"handle", 22}, {"spawner(deprecated)", 23}, {"water", 24},
    {"pump", 25}, {"fire", 26}, {"magall", 27}, {"sign", 28}, {"door dock", 29}, {"door custom", 30},
    {"electric", 31}, {"inventory", 32}, {"torque", 33}, {"jet engine", 34}, {"parachute", 35}, {"train", 36},
    {"microprocessor", 37}, {"composite", 38}, {"heater", 39}, {"ski", 40}, {"camera", 42}, {"monitor", 43},
    {"weapon", 44}, {"radio rx", 45}, {"no sleep", 46}, {"solid rocket", 47}, {"rope hook", 48},
    {"flare launcher", 49}, {"door manual", 50}, {"door manual sliding", 51}, {"modular engine", 52}, {"steam", 53},
    {"nuclear", 54}, {"friction", 55}, {"radar", 56}, {"sonar", 57}, {"tool", 58}, {"oil rig", 59}};
static constexpr c_developer_option character_options[] = {
    {"worker", 1}, {"fishing", 2}, {"waiter", 3}, {"swimsuit", 4}, {"military", 5}, {"office", 6}, {"police", 7},
    {"science", 8}, {"medical", 9}, {"wetsuit", 10}, {"civilian", 11}};
static constexpr c_developer_option character_outfit_options[] = {
    {"none", 0}, {"diving", 1}, {"scuba", 3}, {"fire", 2}, {"parachute", 4}, {"arctic", 5}, {"hazmat", 29},
    {"armor vest", 78}, {"black hawk", 76}, {"plate vest", 77}, {"chest rig", 75}, {"bomb disp", 74}};
static constexpr c_developer_option dog_options[] = {
    {"dog_beagle", 18}, {"border_collie", 19}, {"dog_boxer", 20}, {"dog_corgi", 21}, {"dog_dachschund", 22},
    {"dog_dalmatian", 23}, {"dog_dobermann", 24}, {"german_shepherd", 25}, {"dog_greyhound", 26},
    {"dog_jack_russell", 27}, {"dog_labrador", 28}, {"dog_newfoundland", 29}, {"dog_pug", 30}, {"dog_shiba", 31},
    {"dog_siberian_husky", 32}, {"dog_st_bernard", 33}, {"dog_vizla", 34}, {"dog_yorkshire_terrier", 35}};
static constexpr c_developer_option creature_options[] = {
    {"chicken_barnevelder", 4}, {"chicken_marans", 5}, {"chicken_orpington_fowl", 6}, {"chicken_sussex_fowl", 7},
    {"cow_angus", 8}, {"cow_hereford", 9}, {"cow_highland", 10}, {"cow_holstein", 11}, {"deer_red_f", 14},
    {"deer_red_m", 15}, {"deer_sika_f", 16}, {"deer_sika_m", 17}, {"fox_red", 36}, {"fox_arctic", 37},
    {"goat_alpine", 38}, {"goat_bengal", 39}, {"goat_oberhasli", 40}, {"goat_saanen", 41}, {"hare_arctic", 42},
    {"hare_irish", 43}, {"hare_mountain", 44}, {"horse_clydesdale", 45}, {"horse_friesian", 46},
    {"horse_haflinher", 47}, {"horse_welara", 48}, {"muntjac_f", 49}, {"muntjac_m", 50}, {"penguin_gentoo", 51},
    {"pig_angeln_saddleback", 52}, {"pig_old_spot", 53}, {"pig_tamworth", 54}, {"pig_yorkshire", 55},
    {"sheep_black_nose", 57}, {"sheep_highlander", 58}, {"sheep_mule", 59}, {"buffalo", 97}, {"sheep_bighorn", 98},
    {"roadrunner", 99}, {"gila_monster", 103}, {"tortoise_desert", 104}};
static constexpr c_developer_option predator_options[] = {
    {"badger_common", 0}, {"bear_grizzly", 1}, {"bear_black", 2}, {"bear_polar", 3}, {"cryptid_yeti", 13},
    {"cryptid_sasquatch", 12}, {"seal_polar", 56}, {"wildcat_scottish", 60}, {"wolf_arctic", 61},
    {"wolf_costal", 62}, {"wolf_plains", 63}, {"lion_mountain", 100}, {"crocodile", 101}, {"coyote", 102}};
static constexpr c_developer_option zombie_options[] = {
    {"zombie_male", 64}, {"zombie_male_a", 65}, {"zombie_male_b", 66}, {"zombie_male_c", 67}, {"zombie_male_d", 68},
    {"zombie_male_e", 69}, {"zombie_male_f", 70}, {"zombie_male_g", 71}, {"zombie_male_nurse", 72},
    {"zombie_male_arctic", 73}, {"zombie_male_firefighter", 74}, {"zombie_male_pilot", 75},
    {"zombie_male_police", 76}, {"zombie_male_ranger", 77}, {"zombie_male_scuba", 78},
    {"zombie_male_tree_surgeon", 79}, {"zombie_female", 80}, {"zombie_female_a", 81}, {"zombie_female_b", 82},
    {"zombie_female_c", 83}, {"zombie_female_d", 84}, {"zombie_female_e", 85}, {"zombie_female_f", 86},
    {"zombie_female_arctic", 87}, {"zombie_female_firefighter", 88}, {"zombie_female_hazmat", 89},
    {"zombie_female_pilot", 90}, {"zombie_female_pirate", 91}, {"zombie_female_police", 92},
    {"zombie_female_safari", 93}, {"zombie_female_sar", 94}, {"zombie_female_scuba", 95},
    {"zombie_female_surgeon", 96}};
static constexpr c_developer_option object_options[] = {
    {"crate small", 2}, {"collectable", 3}, {"basketball", 4}, {"television", 5}, {"barrel", 6}, {"schematic", 7},
    {"debris", 8}, {"chair", 9}, {"trolley food", 10}, {"trolley med", 11}, {"clothing", 12}, {"office chair", 13},
    {"book", 14}, {"bottle", 15}, {"frying pan", 16}, {"mug", 17}, {"saucepan", 18}, {"stool", 19},
    {"telescope", 20}, {"log", 21}, {"bin", 22}, {"book 2", 23}, {"loot", 24}, {"blue barrel", 25},
    {"buoyancy ring", 26}, {"container", 27}, {"gas canister", 28}, {"pallet", 29}, {"storage gin", 30},
    {"fire extinguisher", 31}, {"trolley tool", 32}, {"cafetiere", 33}, {"drawers tools", 34}, {"glass", 35},
    {"microwave", 36}, {"plate", 37}, {"box closed", 38}, {"box open", 39}, {"desk lamp", 40}, {"eraser board", 41},
    {"folder", 42}, {"funnel", 43}, {"lamp", 44}, {"microscope", 45}, {"notebook", 46}, {"pen marker", 47},
    {"pencil", 48}, {"scales", 49}, {"science beaker", 50}, {"science cylinder", 51}, {"flask", 52}, {"tub 1", 53},
    {"tub 2", 54}, {"filestack", 55}, {"barrel toxic", 56}, {"flare", 57}, {"glowstick", 71}, {"drill rod", 73}};
static constexpr c_developer_option mineral_options[] = {
    {"coal", 0}, {"iron", 1}, {"alu", 2}, {"gold", 3}, {"gold_dirt", 4}, {"uranium", 5}, {"ingot_iron", 6},
    {"ingot_steel", 7}, {"ingot_aluminium", 8}, {"ingot_gold_impure", 9}, {"ingot_gold", 10}, {"ingot_uranium", 11}};
static constexpr c_developer_option weapon_options[] = {
    {"c4", 31}, {"c4 detonator", 32}, {"speargun", 33}, {"speargun ammo", 34}, {"pistol", 35}, {"pistol ammo", 36},
    {"smg", 37}, {"smg ammo", 38}, {"rifle", 39}, {"rifle ammo", 40}, {"grenade", 41}};
static constexpr c_developer_option equipment_options[] = {
    {"rope", 22}, {"welder", 27}, {"water welder", 26}, {"cable", 7}, {"hose", 16}, {"defib", 9}, {"fire ext", 10},
    {"first aid", 11}, {"flare", 12}, {"flaregun", 13}, {"flaregun ammo", 14}, {"binoc", 6}, {"compass", 8},
    {"flashlight", 15}, {"nvg", 17}, {"o2 mask", 18}, {"radio", 19}, {"signal locator", 20}, {"RC", 21},
    {"strobe", 23}, {"strobe IR", 24}, {"transponder", 25}, {"geiger", 30}, {"glowstick", 72}, {"dog whistle", 73}};
static constexpr c_developer_option outfit_options[] = {
    {"fit diving", 1}, {"fit firefighter", 2}, {"fit scuba", 3}, {"fit parachute", 4}, {"fit arctic", 5},
    {"fit hazmat", 29}, {"fit bomb disp", 74}, {"fit chest rig", 75}, {"fit black hawk", 76}, {"fit plate", 77},
    {"fit armor", 78}};
static constexpr c_developer_option buoyancy_options[] = {
    {"off", 0}, {"cleared stencil", 1}, {"buoyancy hole", 2}, {"cleared holes", 3}, {"volume uncapped", 4},
    {"volume capped", 5}, {"final", 6}};
static constexpr c_developer_option vehicle_source_options[] = {
    {"debris", 0}, {"appdata", 1}};
static constexpr c_developer_option gender_options[] = {
    {"random", 0}, {"male", 1}, {"female", 2}};
static constexpr c_developer_option animal_options[] = {
    {"shark", 0}, {"whale", 1}, {"kraken", 4}};
static constexpr c_developer_option misc_options[] = {
    {"none", 0}};

// The label and the flag of each debug drawing toggle, in the order of their actions.
static constexpr c_developer_option debug_draw_toggles[] = {
    {"buoy volume", 0x1}, {"buoy forces", 0x2}, {"buoy mesh", 0x4}, {"buoy wave patch", 0x8}, {"vehicles", 0x10},
    {"terrain", 0x20}, {"tiles", 0x40}, {"normals", 0x100}, {"physics", 0x80}, {"characters", 0x200},
    {"weather", 0x400}, {"rails", 0x4000}, {"zones", 0x10000}, {"map path nodes", 0x20000},
    {"map path finding", 0x40000}, {"wildlife", 0x80000}, {"damage", 0x100000}, {"environment", 0x200000},
    {"trees", 0x8000}, {"ocean floor", 0x800}, {"boundings", 0x1000}, {"phy static", 0x2000}};
// clang-format on

uint32_t get_debug_draw_bit(uint32_t action)
{
    const uint32_t index = action - sim_action_first_debug_draw;
    return index < std::size(debug_draw_toggles) ? debug_draw_toggles[index].value : 0;
}

// Appends a row to a column, and items of equal width to the row.
class c_developer_row
{
public:
    explicit c_developer_row(mm_dev_ui_composite& column) : row(&column.add<mm_dev_ui_layout_row>(10)) {}

    template <class item, class... argument> item* add(const argument&... arguments)
    {
        return &row->add_column().add<item>(arguments...);
    }
    c_developer_row& text(const char* label) { return add<mm_dev_ui_item_text>(label), *this; }
    c_developer_row& button(const char* label, uint32_t action)
    {
        return add<mm_dev_ui_item_button_press>(label, 0u, action), *this;
    }
    mm_dev_ui_item_editbox* editbox(const char* initial) { return add<mm_dev_ui_item_editbox>(initial, 0u); }
    mm_dev_ui_item_selector* selector(std::span<const c_developer_option> options)
    {
        auto* const added = add<mm_dev_ui_item_selector>();
        for (const auto& [name, value] : options)
            added->add_option(value, name);
        return added;
    }

private:
    mm_dev_ui_layout_row* row;
};

static void build_ocean_page(mm_dev_ui_composite& column)
{
    c_developer_row(column).text("Phillips height").editbox("0.00005");
    c_developer_row(column).text("Choppiness").editbox("1");
    c_developer_row(column).button("Spawn Gerstner Wave", sim_action_spawn_gerstner_wave);
    c_developer_row wind(column);
    wind.text("Wind").text("X").editbox("0");
    wind.text("Z").editbox("5");
    c_developer_row(column).button("toggle render", sim_action_toggle_ocean_render);
}

c_developer_panel::c_developer_panel(mm_platform& platform, mm_resource_manager& resources) : root(platform, resources)
{
    const auto add_column = [this](e_ui_anchor anchor, int32_t y, int32_t width) {
        return &root.add<mm_dev_ui_layout_column>(anchor, mm_vec2i{-5, y}, width, 10, 10, mm_color8{0, 0, 0, 255});
    };
    tab_bar = add_column(e_ui_anchor::top_right, -5, 400);
    c_developer_row(*tab_bar)
        .button("general", sim_action_general_page)
        .button("render", sim_action_render_page)
        .button("spawn", sim_action_spawn_page)
        .button("ocean", sim_action_ocean_page);
    for (uint32_t i = 0; i < page_count; ++i)
        pages[i] = add_column(e_ui_anchor::right, 0, i == ocean_page ? 250 : 400);
    build_general_page(*pages[general_page]);
    build_render_page(*pages[render_page]);
    build_ocean_page(*pages[ocean_page]);
    build_spawn_page(*pages[spawn_page]);
    show(false);
}

// Texts are laid out when the panel is first shown.
void c_developer_panel::show(bool is_now_shown)
{
    tab_bar->is_visible = is_now_shown;
    for (uint32_t i = 0; i < page_count; ++i)
        pages[i]->is_visible = is_now_shown && i == page;
    if (is_now_shown)
        root.refresh();
}

void c_developer_panel::build_general_page(mm_dev_ui_composite& column)
{
    c_developer_row(column)
        .button("camera shake 25%", sim_action_shake_quarter)
        .button("camera shake 50%", sim_action_shake_half)
        .button("camera shake 100%", sim_action_shake_full);
    column.add<mm_dev_ui_item_button_toggle>("network ui", sim_action_network_ui, sim_action_network_ui);
    c_developer_row(column).button("reload particles", sim_action_reload_particles);
    c_developer_row(column).text("State Recorder");
    c_developer_row recorder(column);
    record_toggle = recorder.add<mm_dev_ui_item_button_toggle>("Record", sim_action_record, sim_action_record);
    recorder.button("Replay", sim_action_replay).button("Clear", sim_action_clear_recording);
    c_developer_row(column).text("Scene Step");
    c_developer_row stepping(column);
    pause_button = stepping.add<mm_dev_ui_item_button_press>("||", sim_action_pause_scene, 0u);
    stepping.add<mm_dev_ui_item_button_press>(">>", sim_action_step_scene, 0u);
}

void c_developer_panel::build_render_page(mm_dev_ui_composite& column)
{
    c_developer_row(column).text("Debug Rendering");
    const std::vector<uint32_t> toggle_rows[] = {
        {0, 1, 2, 3, 9}, {4, 5, 6, 7, 8}, {10, 19, 20, 11, 21}, {18, 12, 13, 14, 15}, {16, 17}};
    for (const std::vector<uint32_t>& indices : toggle_rows)
    {
        c_developer_row row(column);
        for (const uint32_t i : indices)
            row.add<mm_dev_ui_item_button_toggle>(debug_draw_toggles[i].name, sim_action_first_debug_draw + i,
                                                  sim_action_first_debug_draw + i);
    }
    debug_component =
        c_developer_row(column).button("debug component", sim_action_debug_component).selector(component_options);
    buoyancy_debug = c_developer_row(column).selector(buoyancy_options);
    stencil_index = c_developer_row(column).text("stencil index").selector({});
    for (uint32_t i = 0; i < 32; ++i)
        stencil_index->add_option(i, mm_string::from_int(static_cast<int32_t>(i), "%u"));
}

void c_developer_panel::build_spawn_page(mm_dev_ui_composite& column)
{
    column.add<mm_dev_ui_item_text>("Spawn Menu");
    const auto add_row = [&](const char* label, uint32_t action)
    { return c_developer_row(column).button(label, action); };
    c_developer_row row = add_row("spawn vehicle", sim_action_spawn_vehicle);
    vehicle_name = row.editbox("");
    vehicle_source = row.selector(vehicle_source_options);
    row = add_row("spawn character", sim_action_spawn_character);
    character_kind = row.selector(character_options);
    character_outfit = row.selector(character_outfit_options);
    character_gender = row.selector(gender_options);
    row = add_row("spawn animal", sim_action_spawn_animal);
    animal_kind = row.selector(animal_options);
    animal_value = row.editbox("1");
    row = add_row("spawn dog", sim_action_spawn_dog);
    dog_kind = row.selector(dog_options);
    row.button("spawn all creatures", sim_action_spawn_all_creatures);
    creature_kind = add_row("spawn creature", sim_action_spawn_creature).selector(creature_options);
    predator_kind = add_row("spawn predator", sim_action_spawn_predator).selector(predator_options);
    zombie_kind = add_row("spawn zombie", sim_action_spawn_zombie).selector(zombie_options);
    add_row("spawn fish", sim_action_spawn_fish);
    row = add_row("spawn object", sim_action_spawn_object);
    object_kind = row.selector(object_options);
    object_value = row.editbox("0");
    row = add_row("spawn misc", sim_action_spawn_misc);
    misc_kind = row.selector(misc_options);
    misc_float_value = row.editbox("0.0");
    misc_int_value = row.editbox("0");
    mineral_kind = add_row("spawn mineral", sim_action_spawn_mineral).selector(mineral_options);
    weapon_kind = add_row("spawn weapon", sim_action_spawn_weapon).selector(weapon_options);
    equipment_kind = add_row("spawn equipment", sim_action_spawn_equipment).selector(equipment_options);
    outfit_kind = add_row("spawn outfit", sim_action_spawn_outfit).selector(outfit_options);
}
