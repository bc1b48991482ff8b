#include "ui/widgets/panels/ui_character_creator.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/ui_helpers.h"

namespace
{
// A run of `count` entries whose text ids and values all rise by one.
struct option_run
{
    e_text text_id;
    int32_t male, female;
    int32_t count = 1;
    uint32_t season = 0; // If set, the entries only exist while this seasonal flag is.
};

constexpr uint32_t halloween = seasonal_flag_halloween, christmas = seasonal_flag_christmas;

constexpr option_run male_hair_options[] = {{e_text::bald, 0, 0, 7}};
constexpr option_run female_hair_options[] = {{e_text::female_hair_1, 7, 7, 7}};
constexpr option_run eyebrow_options[] = {{e_text::eyebrows_1, 1, 1, 4}};
constexpr option_run moustache_options[] = {{e_text::none, 0, 0}, {e_text::moustache_1, 1, 1, 5}};
constexpr option_run beard_options[] = {{e_text::none, 0, 0}, {e_text::beard_1, 1, 1, 5}};
constexpr option_run male_shirt_options[] = {{e_text::none, 0, 0}, {e_text::tank_top, 2, 2, 3}};
constexpr option_run female_shirt_options[] = {{e_text::crop_top, 1, 1}, {e_text::tank_top, 2, 2, 3}};
constexpr option_run trouser_options[] = {{e_text::shorts, 0, 0}, {e_text::trousers, 1, 1}, {e_text::high_waist, 2, 2}};
constexpr option_run shoe_options[] = {{e_text::none, 0, 0}, {e_text::shoes, 1, 1}, {e_text::boots, 2, 2}};
constexpr option_run mask_options[] = {{e_text::none, 0, 0}, {e_text::gas_mask, 1, 3, 2}};
constexpr option_run glasses_options[] = {{e_text::none, 0, 0},          {e_text::glasses, 1, 10},
                                          {e_text::aviators, 2, 6},      {e_text::goggles, 4, 9},
                                          {e_text::eye_patch, 5, 7},     {e_text::snorkel, 3, 8},
                                          {e_text::head_mirror, 11, 13}, {e_text::welding_goggles, 12, 14}};
constexpr option_run hat_options[] = {{e_text::none, 0, 0},
                                      {e_text::beanie, 1, 14},
                                      {e_text::captain, 3, 16},
                                      {e_text::fisherman, 5, 18},
                                      {e_text::hard_hat, 6, 19},
                                      {e_text::police_hat, 8, 21},
                                      {e_text::headset, 11, 24},
                                      {e_text::aviator, 10, 23},
                                      {e_text::pirate, 7, 20},
                                      {e_text::shark, 9, 22},
                                      {e_text::beer, 2, 15},
                                      {e_text::pilot, 12, 25},
                                      {e_text::umbrella, 13, 26},
                                      {e_text::diving_helmet, 4, 17},
                                      {e_text::witch, 27, 28, 1, halloween},
                                      {e_text::pumpkin, 29, 30, 1, halloween},
                                      {e_text::santa, 33, 34, 1, christmas},
                                      {e_text::antlers, 31, 32, 1, christmas},
                                      {e_text::xmas_winter_hat, 35, 36, 1, christmas},
                                      {e_text::xmas_tree_hat, 37, 38, 1, christmas},
                                      {e_text::xmas_tophat_scarf, 39, 40, 1, christmas},
                                      {e_text::xmas_pudding, 41, 42, 1, christmas},
                                      {e_text::xmas_party_hat, 43, 44, 1, christmas},
                                      {e_text::xmas_elf_hat, 45, 46, 1, christmas},
                                      {e_text::xmas_nutcracker, 47, 48, 1, christmas},
                                      {e_text::ushanka, 49, 66, 6},
                                      {e_text::heli_helmet, 58, 75, 4},
                                      {e_text::beret, 63, 80, 3},
                                      {e_text::adventure_hat, 90, 83, 2},
                                      {e_text::park_ranger_hat, 92, 85, 5}};
constexpr option_run clothes_options[] = {{e_text::none, 0, 0},
                                          {e_text::life_jacket, 4, 12},
                                          {e_text::lab_coat, 3, 11},
                                          {e_text::police_vest, 7, 15},
                                          {e_text::stethoscope, 1, 9},
                                          {e_text::straps, 2, 10},
                                          {e_text::aviator_jacket, 6, 14},
                                          {e_text::pilot_life_preserver, 8, 16},
                                          {e_text::zombie, 17, 18, 1, halloween},
                                          {e_text::skeleton, 19, 20, 1, halloween},
                                          {e_text::santa, 21, 22, 1, christmas},
                                          {e_text::xmas_tree, 23, 24, 1, christmas},
                                          {e_text::xmas_tidewright, 25, 26, 1, christmas},
                                          {e_text::xmas_tidewright_2, 27, 28, 1, christmas},
                                          {e_text::xmas_reindeer, 29, 30, 1, christmas},
                                          {e_text::xmas_elf, 31, 32, 1, christmas},
                                          {e_text::xmas_elf_costume, 33, 34, 1, christmas},
                                          {e_text::safety_vest, 39, 48, 2},
                                          {e_text::navy_uniform, 41, 50, 3},
                                          {e_text::backpack, 44, 53, 4},
                                          {e_text::suit_bowtie, 35, 37, 2},
                                          {e_text::airline_attendant, 136, 121, 15},
                                          {e_text::body_warmer, 89, 57, 32}};

template <class value_type>
void fill_dropdown(mm_ui_draw_context& ui, c_ui_element_named_dropdown_list<value_type>* list,
                   std::span<const option_run> runs, bool is_male = true)
{
    for (const option_run& run : runs)
    {
        for (int32_t i = 0; i < run.count && (run.season == 0 || get_seasonal_flags() & run.season); ++i)
            list->dropdown->add_entry(ui, static_cast<value_type>((is_male ? run.male : run.female) + i),
                                      get_localized_text(run.text_id + static_cast<uint32_t>(i)));
    }
}
} // namespace

c_ui_character_creator::c_ui_character_creator(const c_character_creator_actions& actions)
    : c_ui_element_composite_ext({}, {}, e_ui_anchor::centre), actions(actions)
{
}

void c_ui_character_creator::init(mm_ui_draw_context& ui)
{
    add_frame(ui);
    add_controls(ui);
    add_options(ui);
    show_selected_category();

    const c_character_color_palettes& palettes = get_character_color_palettes();
    const mm_ring_queue<mm_color8>* const box_colors[] = {&palettes.skin, &palettes.hair, &palettes.clothing};
    for (uint32_t i = 0; i < 3; ++i)
    {
        for (const mm_color8 color : *box_colors[i])
            color_picker->palette_boxes[i]->add_color(ui, color);
    }
}

void c_ui_character_creator::add_frame(mm_ui_draw_context& ui)
{
    constexpr float middle = -1.2f;
    constexpr e_ui_anchor top = e_ui_anchor::top;
    auto& panel = add<c_ui_element_composite_ext>(ui, {0.3f, 0}, mm_vec2(), e_ui_anchor::left);
    color_picker = &add_child(ui, std::make_unique<c_ui_color_picker>(mm_vec2{-0.42f, 0.8f}, actions.picker_cancel));
    color_picker->is_visible = false;

    const auto add_button = [&](float x, const char* icon, e_text text_id, uint32_t action)
    {
        return &panel.add_child(
            ui, create_point_button_with_tooltip({icon, get_localized_text(text_id), e_ui_side::above, action}, ui, top,
                                                 {x, -0.35f}));
    };
    panel.add<c_ui_element_rounded_rectangle>(ui, {middle, 0.8f}, {0.9f, 1.35f}, top, ui_color::backdrop);
    category_selector = // first, because a gamepad begins there
        &panel.add<c_ui_element_selector<uint32_t>>(ui, {middle, 0.75f}, {0.6f, 0.15f}, top, actions.category);
    exit_button = add_button(-1.44f, "action_cross", e_text::exit, actions.exit);
    reset_button = add_button(-1.28f, "undo", e_text::reset, actions.reset);
    randomise_button = add_button(-1.12f, "orbit", e_text::randomize, actions.randomise);
    complete_button = add_button(-0.96f, "action_tick", e_text::complete, actions.complete);
    panel.add<c_ui_element_rectangle>(ui, {middle, 0.53f}, {0.8f, ui_size::line}, top, ui_color::grey);
    for (c_ui_element_composite_ext*& page : category_panels)
        page = &panel.add<c_ui_element_composite_ext>(ui, {}, mm_vec2(), e_ui_anchor::centre);
}

void c_ui_character_creator::add_controls(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext* page = nullptr;
    float y = 0;
    uint32_t row = 0; // The labels have consecutive text ids, in the order of the calls below.
    const auto begin_page = [&](uint32_t index)
    {
        page = category_panels[index];
        y = 0.625f;
    };
    // Starts a row with a control, or with the two gender variants of one.
    const auto add_row = [&]<class... control>(uint32_t action, control*&... variants)
    {
        y -= 0.175f;
        const mm_string label = get_localized_text(e_text::gender + row++);
        ((variants = &page->add<control>(ui, {-1.25f, y}, {0.5f, 0.15f}, e_ui_anchor::top, label, action)), ...);
    };
    const auto add_color = [&](uint32_t action)
    {
        return &page->add<c_ui_color_button>(ui, {-0.9f, y - 0.045f}, {ui_size::button, ui_size::button},
                                             e_ui_anchor::top, get_localized_text(e_text::gender + row++), action);
    };

    begin_page(0);
    add_row(actions.gender, gender_selector);
    skin_color_button = add_color(actions.skin_color);

    begin_page(1);
    add_row(actions.hair_style, hair_male, hair_female);
    hair_color_button = add_color(actions.hair_color);
    add_row(actions.eyebrows, eyebrows);
    add_row(actions.moustache, moustache);
    add_row(actions.beard, beard);

    begin_page(2);
    add_row(actions.shirt, shirt_male, shirt_female);
    shirt_color_button = add_color(actions.shirt_color);
    add_row(actions.trousers, trousers);
    trouser_color_button = add_color(actions.trouser_color);
    add_row(actions.shoes, shoes);
    shoe_color_button = add_color(actions.shoe_color);

    begin_page(3);
    add_row(actions.hat, hat_male, hat_female);
    hat_color_button = add_color(actions.hat_color);
    add_row(actions.glasses, glasses_male, glasses_female);
    glasses_color_button = add_color(actions.glasses_color);
    add_row(actions.mask, mask_male, mask_female);
    mask_color_button = add_color(actions.mask_color);
    add_row(actions.clothes, clothes_male, clothes_female);
    clothing_color_button = add_color(actions.clothing_color);
}

void c_ui_character_creator::add_options(mm_ui_draw_context& ui)
{
    for (uint32_t i = 0; i < category_count; ++i)
        category_selector->add_option(ui, i, get_localized_text(e_text::character + i));
    gender_selector->selector->add_option(ui, 1, get_localized_text(e_text::male));
    gender_selector->selector->add_option(ui, 0, get_localized_text(e_text::female));

    fill_dropdown(ui, hair_male, male_hair_options);
    fill_dropdown(ui, hair_female, female_hair_options);
    fill_dropdown(ui, eyebrows, eyebrow_options);
    fill_dropdown(ui, moustache, moustache_options);
    fill_dropdown(ui, beard, beard_options);
    fill_dropdown(ui, shirt_male, male_shirt_options);
    fill_dropdown(ui, shirt_female, female_shirt_options);
    fill_dropdown(ui, trousers, trouser_options);
    fill_dropdown(ui, shoes, shoe_options);
    for (const bool is_male : {true, false})
    {
        fill_dropdown(ui, is_male ? hat_male : hat_female, hat_options, is_male);
        fill_dropdown(ui, is_male ? glasses_male : glasses_female, glasses_options, is_male);
        fill_dropdown(ui, is_male ? mask_male : mask_female, mask_options, is_male);
        fill_dropdown(ui, is_male ? clothes_male : clothes_female, clothes_options, is_male);
    }
}

void c_ui_character_creator::show_selected_category()
{
    for (uint32_t i = 0; i < category_count; ++i)
        category_panels[i]->is_visible = category_selector->get_value() == i;
}

void c_ui_character_creator::set_visual_data(mm_ui_draw_context& ui, const c_character_visual_data& new_visual_data)
{
    visual_data = new_visual_data;
    const bool is_male = visual_data.is_male;
    const auto show = [&](auto* list, auto value, bool is_shown)
    {
        list->dropdown->set_value(ui, value);
        list->is_visible = is_shown;
    };
    const auto show_variants = [&](auto* male, auto* female, auto value)
    {
        show(male, value, is_male);
        show(female, value, !is_male);
    };
    gender_selector->selector->set_value(is_male ? 1 : 0);
    show_variants(hair_male, hair_female, visual_data.hair_mesh);
    show(eyebrows, visual_data.upper_mesh, is_male);
    show(moustache, visual_data.mid_mesh, is_male);
    show(beard, visual_data.lower_mesh, is_male);
    show_variants(shirt_male, shirt_female, visual_data.chest_style);
    show(trousers, visual_data.leg_style, true);
    show(shoes, visual_data.feet_style, true);
    show_variants(hat_male, hat_female, visual_data.hat_mesh);
    show_variants(glasses_male, glasses_female, visual_data.glasses_mesh);
    show_variants(mask_male, mask_female, visual_data.mask_mesh);
    show_variants(clothes_male, clothes_female, visual_data.clothing_mesh);

    skin_color_button->set_color(visual_data.color_skin);
    hair_color_button->set_color(visual_data.color_mesh_hair);
    shirt_color_button->set_color(visual_data.shirt_color);
    trouser_color_button->set_color(visual_data.trousers_color);
    shoe_color_button->set_color(visual_data.shoes_color);
    hat_color_button->set_color(visual_data.color_mesh_hat);
    glasses_color_button->set_color(visual_data.color_glasses);
    mask_color_button->set_color(visual_data.color_mesh_mask);
    clothing_color_button->set_color(visual_data.color_mesh_clothing);
}

void c_ui_character_creator::deselect_color_buttons(mm_ui_draw_context& ui)
{
    for (c_ui_color_button* const button :
         {skin_color_button, hair_color_button, shirt_color_button, trouser_color_button, shoe_color_button,
          hat_color_button, glasses_color_button, mask_color_button, clothing_color_button})
        button->set_selected(ui, false);
}
