#include "logic/microprocessor/components/property_components.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "support/record_copy.h"
#include "ui/selection/ui_element_selector.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/panels/loose_component.h"
#include "ui/widgets/properties/ui_properties_panel.h"
#include "ui/widgets/widgets_on_screen.h"
#include "vehicle/framework/property_rows.h"

struct property_panel : widgets_on_screen
{
    void show_rows()
    {
        panel.clear(ui);
        panel.add_rows(ui, rows);
        panel.show();
    }

    // Returns the number of frames in which a value was written.
    uint32_t run(uint32_t frames)
    {
        uint32_t edits = 0;
        for (uint32_t i = 0; i < frames; ++i)
        {
            wait(1);
            edits += panel.apply_values(ui);
        }
        return edits;
    }

    template <class component> void expect_unchanged_by_showing(component& shown)
    {
        const c_vehicle_serialize_context context = {.flags = 5};
        const std::string before = write_xml(shown, context);
        for (const uint32_t frames : {99, 100})
        {
            rows = {};
            shown.build_property_panel(rows);
            ASSERT_FALSE(rows.empty());
            show_rows();
            EXPECT_EQ(run(frames), 0u);
            EXPECT_EQ(write_xml(shown, context), before);
        }
        panel.clear(ui);
    }

    c_property_rows rows;
    c_ui_properties_panel& panel = page->add<c_ui_properties_panel>(ui, {}, {1, 1.8f}, centre);
};

TEST_F(property_panel, showing_a_constant_in_exponent_form_does_not_edit_it)
{
    loose_component<c_microprocessor_component_constant_number> constant;
    constant.value = 1000000;
    ASSERT_EQ(constant.value.text, "1e+06");
    expect_unchanged_by_showing(constant);
}

TEST_F(property_panel, a_formula_is_checked_as_soon_as_it_is_shown)
{
    const struct
    {
        const char* text;
        mm_string status;
        bool is_bool = false;
    } cases[] = {{"x*0.3", get_localized_text(e_text::no_errors_detected)},
                 {"0,3x", "invalid end reached. Example: x*0.3"},
                 {"", "invalid end reached. Example: x*0.3"},
                 {"x&y", get_localized_text(e_text::no_errors_detected), true},
                 {"x&", "too few args for '&'. Example: x&y", true}};
    for (const auto& [text, status, is_bool] : cases)
    {
        mm_string formula = text;
        rows = {};
        is_bool ? rows.add_text_infix_expression_bool("f(x,y,z,w)", &formula)
                : rows.add_text_infix_expression("f(x)", &formula);
        show_rows();
        EXPECT_EQ(run(1), 0u);
        EXPECT_EQ(find_visible<c_ui_element_text>(panel).back()->text, status) << text;
        panel.clear(ui);
    }
}

TEST_F(property_panel, typing_after_the_first_click_replaces_a_text)
{
    mm_string name = "Pump", formula = "x*0.3", condition = "x&y";
    rows.add_text_string("Name", &name);
    rows.add_text_infix_expression("f(x)", &formula);
    rows.add_text_infix_expression_bool("f(x,y,z,w)", &condition);
    show_rows();
    const std::vector<c_ui_element_editbox*> boxes = find_visible<c_ui_element_editbox>(panel);
    ASSERT_EQ(boxes.size(), 3u);
    for (c_ui_element_editbox* const box : boxes)
    {
        run(40);
        click(*box);
        ui.focus_element->handle_char(ui, 'z');
    }
    run(1);
    EXPECT_EQ(name, "z");
    EXPECT_EQ(formula, "z");
    EXPECT_EQ(condition, "z");
}

TEST_F(property_panel, showing_a_slider_with_equal_bounds_does_not_edit_it)
{
    loose_component<c_microprocessor_component_property_slider> slider;
    slider.range = {3, 3};
    slider.value = 3;
    expect_unchanged_by_showing(slider);

    rows = {};
    rows.add_slider_display_f32("value", "%.2f", 3, 3, 1, &slider.value);
    show_rows();
    run(100);
    drag(*find_visible<c_ui_element_slider>(panel).at(0)->handle.button, {0.2f, 0});
    run(1);
    EXPECT_EQ(slider.value.value, 3);
}

TEST_F(property_panel, a_value_that_matches_no_choice_stays_until_the_player_picks)
{
    uint32_t mode = 9, changes = 0;
    rows.add_selector("Mode", &mode, {{1, "One"}, {2, "Two"}}).on_change = [&] { ++changes; };
    rows.add_dropdown("Empty", &mode, {});
    show_rows();
    run(60);
    EXPECT_EQ(mode, 9u);

    click(*find_visible<c_ui_element_selector_base>(panel).at(0)->right_arrow);
    run(10);
    EXPECT_EQ(mode, 2u);
    EXPECT_EQ(changes, 1u);
}

TEST_F(property_panel, typed_numbers_and_dragged_sliders_reach_their_values)
{
    c_float_text number = 5;
    float throttle = 0;
    rows.add_text_float("Number", &number);
    rows.add_slider("Throttle", "%.0f%%", 0, 100, 1, &throttle, 0.01f);
    show_rows();
    run(60);

    find_visible<c_ui_element_editbox>(panel).at(0)->set_text(ui, "-2.5");
    drag(*find_visible<c_ui_element_slider>(panel).at(0)->handle.button, {1, 0});
    EXPECT_EQ(run(5), 1u);
    EXPECT_EQ(number.value, -2.5f);
    EXPECT_FLOAT_EQ(throttle, 1);
}
