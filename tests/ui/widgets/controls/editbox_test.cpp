#include "ui/widgets/controls/ui_element_editbox.h"

#include <map>
#include <utility>

#include "platform/input/key_codes.h"
#include "render/base/resources/resource_geometry.h"
#include "ui/widgets/widgets_on_screen.h"

struct edit_box : widgets_on_screen
{
    // Sets the text and focuses the box, with the caret at the end.
    void begin_with(const mm_string& text)
    {
        box.set_text(ui, "-");
        box.set_text(ui, text);
        click(box, {0.49f, 0});
        wait(40);
    }

    // '<' and '>' are the arrows, '!' is backspace and '~' delete; '(' is home and ')' end.
    // '[' and ']' hold shift, and '^' holds control.
    void play(std::string_view keys)
    {
        const std::map<char, int32_t> editing = {{'<', key_left},   {'>', key_right},  {'!', key_backspace},
                                                 {'~', key_delete}, {'\n', key_enter}, {'(', key_home},
                                                 {')', key_end}};
        mm_ui_element& focus = *ui.focus_element;
        for (const char key : keys)
        {
            if (key == '[' || key == ']')
                focus.handle_key(ui, key_left_shift, key == '[');
            else if (platform.input.modifier_held)
                focus.handle_key(ui, key_a + key - 'a', press_action);
            else if (editing.contains(key))
                focus.handle_key(ui, editing.at(key), press_action);
            else if (key != '^')
                focus.handle_char(ui, static_cast<uint8_t>(key));
            platform.input.modifier_held = key == '^';
        }
    }

    c_ui_element_editbox& box = page->add<c_ui_element_editbox>(ui, {}, {1, 0.1f}, centre, "", 0u);
};

TEST_F(edit_box, is_edited_with_keys)
{
    const struct
    {
        const char *keys, *result;
    } cases[] = {{"e-f", "abcdef"},  {"<<X", "abXcd"}, {"!<~", "ab"},           {"<<<<<!~", "bcd"},
                 {">~X", "abcdX"},   {"[<<]X", "abX"}, {"[<<]<X", "abXcd"},     {"<<<[>]>X", "abXcd"},
                 {"<[>>>]!", "abc"}, {"^aX", "X"},     {"[<<]^c>^v", "abcdcd"}, {"[<]^x<<<^v", "dabc"},
                 {"^x^v", "abcd"},   {"\nX", "abcdX"}, {"(X", "Xabcd"},         {"<<)X", "abcdX"},
                 {"<<[(]X", "Xcd"},  {"^a)X", "abcdX"}};
    for (const auto& [keys, result] : cases)
    {
        begin_with("abcd");
        play(keys);
        EXPECT_EQ(box.get_text(), result) << keys;
    }
    EXPECT_TRUE(take_actions().empty());
}

TEST_F(edit_box, takes_only_what_is_allowed_and_what_fits)
{
    begin_with("");
    EXPECT_FALSE(box.content->handle_char(ui, 0x100 + 'a'));
    set_clipboard_text("a-b");
    play("^v");
    EXPECT_EQ(box.get_text(), "ab");

    const mm_string letters = std::exchange(box.content->accepted_characters, "0123456789.-");
    begin_with("3");
    play(",5x");
    EXPECT_EQ(box.get_text(), "3.5");
    box.content->accepted_characters = letters;

    begin_with(std::string(200, 'a'));
    play("^vb");
    EXPECT_EQ(box.get_text(), std::string(128, 'a'));
    EXPECT_LE(box.content->geometry.widest_line, 0.95f);
    play("[<]bc");
    EXPECT_EQ(box.get_text(), std::string(127, 'a') + "b");
}

TEST_F(edit_box, is_left_with_enter_if_it_has_a_single_line)
{
    begin_with("a");
    play("\n");
    EXPECT_EQ(box.get_text(), "a");
    EXPECT_FALSE(ui.focus_element);
}

TEST_F(edit_box, is_left_with_escape)
{
    begin_with("a");
    EXPECT_TRUE(root.handle_key(key_escape, press_action)) << "it would also open the menu";
    EXPECT_EQ(box.get_text(), "a");
    EXPECT_FALSE(root.handle_key(key_escape, press_action));
}

TEST_F(edit_box, confirms_with_enter_or_begins_a_line)
{
    box.content->accepted_characters = "a\n";
    begin_with("a");
    play("\n");
    box.content->enter_action = 5;
    box.content->end_action = 6;
    play("\n");
    EXPECT_EQ(box.get_text(), "a\n");
    box.unfocus(ui);
    EXPECT_FALSE(ui.focus_element || ui.hover_element || ui.is_text_entry_active);
    EXPECT_EQ(take_actions(), std::vector<uint32_t>{5});
    click(box);
    click(box, {0, 0.5f});
    EXPECT_EQ(take_actions(), std::vector<uint32_t>{6});
}

TEST_F(edit_box, is_selected_with_the_pointer)
{
    begin_with("abcdefgh"); // from -0.08 to 0.08
    point_at(box, {0.021f, 0});
    press();
    move_pointer({-0.06f, 0});
    EXPECT_EQ(box.content->get_selected_text(), "cde");
    move_pointer({0.1f, 0});
    EXPECT_EQ(box.content->get_selected_text(), "fg");
    release_press();
    EXPECT_TRUE(is_at(draw().at(1).position, {0.02f, -0.0425f}));
    EXPECT_NEAR(ui.drawings[1].size.x, 0.04f, 1e-5f);

    for (const uint32_t pause : {40, 20})
    {
        wait(40);
        click(box);
        wait(pause);
        click(box);
        EXPECT_EQ(box.content->get_selected_text(), pause == 20 ? "abcdefgh" : "");
    }
}

TEST_F(edit_box, first_click_selects_all_where_typing_should_replace)
{
    box.content->selects_all_on_click = true;
    box.set_text(ui, "abcdefgh");
    for (const bool has_focus : {false, true}) // as a search box has when its page opens
    {
        ui.set_focus(has_focus ? box.content : nullptr);
        wait(40);
        click(box);
        EXPECT_EQ(box.content->get_selected_text(), "abcdefgh");
        wait(40);
        click(box); // places the caret
        play("X");
        EXPECT_EQ(box.get_text(), "abcdXefgh");
        play("!");
    }

    ui.set_focus(nullptr);
    ui.set_focus(box.content);
    play("abcd");
    wait(40);
    click(box);
    play("X");
    EXPECT_EQ(box.get_text(), "abXcd") << "the text was typed after the box got the focus";

    box.set_text(ui, "abcdefgh");
    ui.set_focus(nullptr);
    wait(40);
    point_at(box, {0.021f, 0});
    press();
    move_pointer({-0.06f, 0});
    release_press();
    EXPECT_EQ(box.content->get_selected_text(), "cde");

    ui.set_focus(nullptr);
    wait(40);
    click(box);
    click(box);
    EXPECT_EQ(box.content->get_selected_text(), "abcdefgh") << "double click";
}

TEST_F(edit_box, colors_formulas)
{
    mm_text_geometry& geometry = box.content->geometry;
    for (uint8_t i = 0; i < 4; ++i)
        geometry.styles[i].color.r = '0' + i;
    const auto get_styles = [&](const char* text)
    {
        box.set_text(ui, text);
        EXPECT_EQ(box.get_text(), text);
        const mm_resource_geometry::buffer& vertices = geometry.geometry->vertices;
        std::string styles;
        for (uint32_t i = 0; i < vertices.pending_count; i += 4)
            styles += static_cast<char>(reinterpret_cast<const mm_vf_pos_uv_clr*>(vertices.pending.data)[i].color.r);
        return styles;
    };
    EXPECT_EQ(get_styles("<1>x"), "0000");
    box.content->logic_expression_coloring = true;
    EXPECT_EQ(get_styles("(x|!y)"), "203302");
    box.content->numeric_expression_coloring = true;
    EXPECT_EQ(get_styles("-sin(x)+2<"), "0111202302");
}
