// The character editor's interface: four pages of dropdowns and color buttons, and a color picker.
//
// The controls only post actions. The owner reads the control, changes the appearance and calls set_visual_data.
#pragma once

#include "serialisation/characters/character_visual_data.h"
#include "ui/selection/ui_element_dropdown_list.h"
#include "ui/selection/ui_element_selector.h"
#include "ui/widgets/panels/ui_color_picker.h"

// The action ids that the controls post. The defaults are those of the character editor.
struct c_character_creator_actions
{
    uint32_t gender = 8, hair_style = 9, eyebrows = 10, moustache = 11, beard = 12, shirt = 13, trousers = 14,
             shoes = 15;
    uint32_t hat = 16, glasses = 18, mask = 19, clothes = 17;
    uint32_t skin_color = 29, hair_color = 30, shirt_color = 31, trouser_color = 32, shoe_color = 33;
    uint32_t hat_color = 35, glasses_color = 36, mask_color = 37, clothing_color = 34;
    uint32_t picker_cancel = 5, exit = 1, complete = 2, reset = 3, randomise = 4, category = 6;
};

class c_ui_character_creator final : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t category_count = 4;
    template <class value_type> using named_dropdown = c_ui_element_named_dropdown_list<value_type>;

    explicit c_ui_character_creator(const c_character_creator_actions& actions = {});

    // Shows the appearance in every control. A value that a dropdown lacks leaves that dropdown as it is.
    void set_visual_data(mm_ui_draw_context& ui, const c_character_visual_data& new_visual_data);
    void deselect_color_buttons(mm_ui_draw_context& ui);
    void show_selected_category(); // The owner calls this on the category action.

    void init(mm_ui_draw_context& ui) override;

    const c_character_creator_actions actions;
    c_character_visual_data visual_data;
    c_ui_color_picker* color_picker = nullptr;
    c_ui_element_composite_ext* category_panels[category_count] = {};
    c_ui_element_selector<uint32_t>* category_selector = nullptr;
    c_ui_element_named_selector<uint32_t>* gender_selector = nullptr; // 1 is male, 0 female.
    c_ui_element_point_button *complete_button = nullptr, *exit_button = nullptr, *reset_button = nullptr,
                              *randomise_button = nullptr;

    // The genders use different values of the same enumerations, so most lists exist twice.
    named_dropdown<e_hair_mesh>*hair_male = nullptr, *hair_female = nullptr;
    named_dropdown<e_face_upper_mesh>* eyebrows = nullptr;
    named_dropdown<e_face_mid_mesh>* moustache = nullptr;
    named_dropdown<e_face_lower_mesh>* beard = nullptr;
    named_dropdown<e_shirt_style>*shirt_male = nullptr, *shirt_female = nullptr;
    named_dropdown<e_trouser_style>* trousers = nullptr;
    named_dropdown<e_shoe_style>* shoes = nullptr;
    named_dropdown<e_hat_mesh>*hat_male = nullptr, *hat_female = nullptr;
    named_dropdown<e_glasses_mesh>*glasses_male = nullptr, *glasses_female = nullptr;
    named_dropdown<e_mask_mesh>*mask_male = nullptr, *mask_female = nullptr;
    named_dropdown<e_clothing_mesh>*clothes_male = nullptr, *clothes_female = nullptr;

    c_ui_color_button *skin_color_button = nullptr, *hair_color_button = nullptr, *shirt_color_button = nullptr;
    c_ui_color_button *trouser_color_button = nullptr, *shoe_color_button = nullptr, *hat_color_button = nullptr;
    c_ui_color_button *glasses_color_button = nullptr, *mask_color_button = nullptr, *clothing_color_button = nullptr;

private:
    void add_frame(mm_ui_draw_context& ui);
    void add_controls(mm_ui_draw_context& ui);
    void add_options(mm_ui_draw_context& ui);
};
