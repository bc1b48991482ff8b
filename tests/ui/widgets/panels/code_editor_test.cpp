#include "ui/widgets/text/ui_element_editbox_adv.h"
#include "ui/widgets/widgets_on_screen.h"

#include <random>

struct code_editor : widgets_on_screen
{
    void start_with(const mm_string& text)
    {
        editor.set_text(ui, text);
        ui.set_focus(&editor);
    }
    void type_keys(std::initializer_list<int32_t> keys)
    {
        for (const int32_t key : keys)
            editor.handle_key(ui, key, press_action);
    }

    const std::shared_ptr<mm_bitmap_font> font = make_even_font();
    c_ui_element_editbox_adv_text& editor =
        *page->add<c_ui_element_editbox_adv>(ui, {}, {2, 1}, centre, false, false).editor;
};

TEST_F(code_editor, select_all_and_delete_empties_it)
{
    start_with("first\nsecond");
    platform.input.modifier_held = true;
    type_keys({key_a});
    platform.input.modifier_held = false;
    type_keys({key_backspace});
    EXPECT_EQ(editor.get_text(), "");
}

TEST_F(code_editor, home_stays_on_the_empty_last_line)
{
    start_with("ab\n");
    type_keys({key_right, key_right, key_right, key_right, key_home});
    EXPECT_EQ(editor.get_cursor(), 3u);
    type_keys({key_up, key_end});
    EXPECT_EQ(editor.get_cursor(), 2u);
}

TEST_F(code_editor, new_line_keeps_the_indentation_of_code)
{
    c_ui_element_editbox_adv_text& code =
        *page->add<c_ui_element_editbox_adv>(ui, {}, {2, 1}, centre, /*code_mode*/ true, false).editor;
    for (const mm_string indentation : {"\t", "  ", "\t "})
    {
        const mm_string line = indentation + "x = 1";
        code.set_text(ui, "");
        for (const char typed : line.view())
            code.handle_char(ui, typed);
        code.handle_key(ui, key_enter, press_action);
        EXPECT_EQ(code.get_text(), line + "\n" + indentation);
    }
}

TEST_F(code_editor, typing_replaces_the_selection_and_respects_the_length_limit)
{
    start_with("abcd");
    editor.max_length = 5;
    type_keys({key_right, key_left_shift, key_right, key_right});
    EXPECT_EQ(editor.get_selected_text(), "bc");
    for (const char typed : {'x', 'y', 'z', 'w'})
        editor.handle_char(ui, typed);
    EXPECT_EQ(editor.get_text(), "axyzd");
}

TEST_F(code_editor, typing_consumes_the_keys_and_escape_does_not)
{
    start_with("");
    EXPECT_TRUE(editor.handle_key(ui, key_v, press_action));
    EXPECT_FALSE(editor.handle_key(ui, key_escape, press_action));
}

TEST_F(code_editor, lua_tokens_get_their_styles)
{
    mm_rich_text_layout layout;
    layout.font = font.get();
    layout.map_characters("if f(12) then x=\"a\" end --c");
    layout.break_lines();
    layout.color_lua();
    std::string styles;
    for (const mm_rich_text_layout::character& character : layout.characters)
        styles += character.code == ' ' ? ' ' : static_cast<char>('0' + character.style);
    EXPECT_EQ(styles, "55 72332 5555 01444 555 888");
}

TEST_F(code_editor, edits_leave_the_same_layout_as_a_new_text)
{
    constexpr uint32_t seed = 5;
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    ui.secondary_font = font;
    auto& code = *page->add<c_ui_element_editbox_adv>(ui, {}, {0.6f, 1}, centre, /*code_mode*/ true, false).editor;
    const std::string_view pieces[] = {"\n", "--[[", "]]", "local x = 12 ", "\"a", "--", "f(", "\n\n", " ", "word"};
    std::string text;
    for (int i = 0; i < 60; ++i)
        text += std::string(pieces[random() % std::size(pieces)]) + "\xC3\xA9";
    code.set_text(ui, text);
    for (int i = 0; i < 600; ++i)
    {
        if (i % 40 == 20) // starts again, and for a while edits a single paragraph
        {
            platform.input.modifier_held = true;
            code.handle_key(ui, key_a, press_action);
            platform.input.modifier_held = false;
            code.handle_key(ui, key_delete, press_action);
        }
        const int32_t keys[] = {key_left, key_right, key_up, key_down, key_home, key_end, key_backspace, key_delete};
        code.handle_key(ui, key_left_shift, random() % 3 == 0 ? press_action : 0);
        for (uint32_t steps = random() % 6; steps > 0; --steps)
            code.handle_key(ui, keys[random() % std::size(keys)], press_action);
        for (const char typed : pieces[random() % std::size(pieces)])
            code.handle_char(ui, typed);

        mm_rich_text_layout whole;
        const mm_rich_text_layout& edited = code.get_layout();
        whole.font = edited.font;
        whole.newline_glyph = edited.newline_glyph;
        whole.tab_glyph = edited.tab_glyph;
        whole.box = edited.box;
        whole.scale = edited.scale;
        whole.line_spacing = edited.line_spacing;
        whole.map_characters(code.get_text());
        whole.break_lines();
        whole.color_lua();
        const auto describe = [](const mm_rich_text_layout& layout)
        {
            std::string description;
            for (const mm_rich_text_layout::line& line : layout.lines)
            {
                description += std::to_string(line.first) + (line.is_wrapped ? "+" : " ") + std::to_string(line.width);
                for (uint32_t c = line.first; c < line.first + line.count; ++c)
                    description += std::to_string(layout.characters[c].source_index) + "/" +
                                   std::to_string(layout.characters[c].code) + "/" +
                                   std::to_string(layout.characters[c].style) + " ";
            }
            return description;
        };
        ASSERT_EQ(describe(edited), describe(whole)) << i << " " << code.get_text().c_str();
        ASSERT_EQ(edited.total_height, whole.total_height);
        ASSERT_EQ(edited.characters.empty(), code.get_text().empty());
    }
}
