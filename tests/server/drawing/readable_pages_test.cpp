// Walks through the pages at four screen sizes and checks that a person can read every visible text.
#include <filesystem>
#include <regex>

#include "editor/character/character_editor_state.h"
#include "editor/microcontroller/microprocessor_actions.h"
#include "editor/microcontroller/microprocessor_editor.h"
#include "editor/mission/mission_editor_state.h"
#include "editor/panels/component_chooser.h"
#include "editor/panels/component_info_panel.h"
#include "editor/panels/mission/mission_editor_panel.h"
#include "editor/panels/vehicle/vehicle_editor_panel.h"
#include "editor/panels/vehicle/vehicle_editor_panels.h"
#include "editor/vehicle/vehicle_editor.h"
#include "editor/vehicle/vehicle_editor_state.h"
#include "game/map/map_hover.h"
#include "game_states/creative_menu/ui_creative_menu.h"
#include "game_states/game_state_set.h"
#include "game_states/hud/ui_button_keypad_input.h"
#include "game_states/hud/ui_element_sleep_menu.h"
#include "game_states/hud/ui_network_hud.h"
#include "game_states/pause_menu/pause_menu_actions.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "game_states/simulation/simulation_interface.h"
#include "render/base/ui/ui_drawer.h"
#include "render/base/ui/ui_element_editbox_base.h"
#include "render/base/ui/ui_element_graphic.h"
#include "serialisation/characters/item_definition.h"
#include "server/drawing/screen_session.h"
#include "server/input/menu_controller.h"
#include "support/interface_on_screen.h"
#include "support/microcontroller_xml.h"
#include "ui/screens/load/ui_main_menu_load_game_view.h"
#include "ui/screens/map/mission_map.h"
#include "ui/screens/map/ui_element_mission_tooltip.h"
#include "ui/screens/settings/ui_main_menu_settings_view.h"
#include "ui/selection/ui_element_dropdown_list.h"
#include "ui/widgets/containers/ui_element_tab_button_group.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/display/ui_element_capsule_tooltip.h"
#include "ui/widgets/display/ui_vehicle_component_data_table.h"
#include "ui/widgets/panels/ui_driving_controls.h"
#include "ui/widgets/panels/ui_element_file_grid.h"
#include "ui/widgets/panels/ui_photo_mode.h"
#include "vehicle/framework/definition/definition_library.h"

namespace
{
struct pixel_rows
{
    int32_t first_row = 0;
    std::vector<mm_color8> pixels;
};

// A text that the interface draws.
struct shown_text
{
    std::string words;
    const mm_text_geometry* geometry = nullptr;
};

// Draws an interface's records one after the other over the frame behind it, and compares the pixels around each text
// before and after it, and at the end.
class c_text_reader
{
public:
    c_text_reader(mm_ui& shown, player_screen& screen) : ui(shown), width(screen.width), height(screen.height)
    {
        std::vector<std::pair<mm_ui_element*, bool>> children;
        for (const std::unique_ptr<mm_ui_element>& child : ui.get_children())
            children.emplace_back(child.get(), std::exchange(child->is_visible, false));
        EXPECT_TRUE(screen.draw());
        for (const auto& [child, was_visible] : children)
            child->is_visible = was_visible;
        glGetIntegerv(GL_FRAMEBUFFER_BINDING, &framebuffer);
        glGenFramebuffers(1, &background);
        glBindFramebuffer(GL_FRAMEBUFFER, background);
        glGenTextures(1, &background_texture);
        glBindTexture(GL_TEXTURE_2D, background_texture);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, background_texture, 0);
        copy_frame(static_cast<uint32_t>(framebuffer), background);
    }
    ~c_text_reader()
    {
        glDeleteFramebuffers(1, &background);
        glDeleteTextures(1, &background_texture);
    }

    // Reads the texts that weren't there, or had another color, at the last call.
    std::set<std::string> find_faults()
    {
        copy_frame(background, static_cast<uint32_t>(framebuffer));
        ui.context.drawings.clear();
        ui.mm_ui_element_composite::render(ui.context, ui.size * -0.5f);
        ui.render_overlay(ui.context, ui.size * -0.5f);
        const std::vector<mm_ui_drawing> drawings = ui.context.drawings;
        collect_texts();
        texts.clear();
        faults.clear();
        std::map<const mm_resource_geometry*, mm_color8> read;

        // A dialog's backdrop covers the page behind it on purpose.
        const auto is_backdrop = [&](const mm_ui_drawing& drawing) {
            return !drawing.text && drawing.color.a > 200 && drawing.size.x >= ui.size.x && drawing.size.y >= ui.size.y;
        };
        const auto last_backdrop = std::ranges::find_if(drawings.rbegin(), drawings.rend(), is_backdrop);
        size_t drawn = 0;
        const auto draw_up_to = [&](size_t end)
        {
            ui.drawer->draw(std::span(drawings).subspan(drawn, end - drawn), ui.camera.view_projection);
            drawn = end;
        };
        for (size_t i = static_cast<size_t>(drawings.rend() - last_backdrop); i < drawings.size(); ++i)
        {
            if (!drawings[i].text)
                continue;
            read[drawings[i].text] = drawings[i].color;
            const auto known = last_read.find(drawings[i].text);
            if (known != last_read.end() && known->second == drawings[i].color)
                continue;
            draw_up_to(i);
            const pixel_rows before = read_around(drawings[i]);
            draw_up_to(i + 1);
            check(drawings[i], before, read_around(drawings[i]));
        }
        draw_up_to(drawings.size());
        for (const text_pixels& text : texts)
        {
            const pixel_rows now = read_around(text.drawing);
            const auto is_changed = [&](const auto& pixel)
            { return get_contrast(now.pixels[pixel.first], pixel.second) > 1.3; };
            if (std::ranges::count_if(text.pixels, is_changed) * 10 > std::ssize(text.pixels))
                report(text.drawing, "is covered");
        }
        last_read = std::move(read);
        return faults;
    }

private:
    struct text_pixels
    {
        mm_ui_drawing drawing;
        std::vector<std::pair<size_t, mm_color8>> pixels;
    };

    void copy_frame(uint32_t from, uint32_t to) const
    {
        glBindFramebuffer(GL_READ_FRAMEBUFFER, from);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, to);
        glDisable(GL_SCISSOR_TEST);
        glBlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_FRAMEBUFFER, to);
    }

    void collect_texts()
    {
        shown.clear();
        for (const auto* const element : find_visible<c_ui_element_text>(ui))
            shown[element->geometry.geometry] = {element->text.c_str(), &element->geometry};
        for (const auto* const element : find_visible<mm_ui_element_text>(ui))
            shown[element->geometry.geometry] = {element->get_text().c_str(), &element->geometry};
        for (const auto* const element : find_visible<mm_ui_element_editbox>(ui))
            shown[element->geometry.geometry] = {element->get_text().c_str(), nullptr}; // It scrolls.
    }

    static double get_luminance(mm_color8 color)
    {
        const auto to_linear = [](uint8_t channel)
        { return channel <= 10 ? channel / 255.0 / 12.92 : std::pow((channel / 255.0 + 0.055) / 1.055, 2.4); };
        return 0.2126 * to_linear(color.r) + 0.7152 * to_linear(color.g) + 0.0722 * to_linear(color.b);
    }
    static double get_contrast(mm_color8 a, mm_color8 b)
    {
        const auto [dark, light] = std::minmax(get_luminance(a), get_luminance(b));
        return (light + 0.05) / (dark + 0.05);
    }

    mm_vec2 get_corner(const mm_ui_drawing& drawing) const { return drawing.position + ui.size * 0.5f; }

    pixel_rows read_around(const mm_ui_drawing& drawing) const
    {
        const auto found = shown.find(drawing.text);
        const mm_text_geometry* const geometry = found == shown.end() ? nullptr : found->second.geometry;
        const float scale = static_cast<float>(height) / ui.size.y;
        const float half = std::max(geometry ? geometry->total_height : 0.1f, drawing.size.y) / 2 + 0.02f;
        const float middle = get_corner(drawing).y + drawing.size.y / 2;
        const int32_t first = std::clamp(static_cast<int32_t>((middle - half) * scale), 0, height - 1);
        const int32_t end = std::clamp(static_cast<int32_t>((middle + half) * scale), first + 1, height);
        pixel_rows rows = {first, std::vector<mm_color8>(static_cast<size_t>((end - first) * width))};
        glReadPixels(0, first, width, end - first, GL_RGBA, GL_UNSIGNED_BYTE, rows.pixels.data());
        return rows;
    }

    void report(const mm_ui_drawing& drawing, const std::string& fault)
    {
        const auto found = shown.find(drawing.text);
        faults.insert((found == shown.end() ? "label" : found->second.words.substr(0, 60)) + ": " + fault);
    }

    void check(const mm_ui_drawing& drawing, const pixel_rows& before, const pixel_rows& after)
    {
        constexpr double min_contrast = 3;
        constexpr float tolerance = 0.012f;
        text_pixels text = {drawing, {}};
        std::vector<double> contrasts;
        for (size_t i = 0; i < before.pixels.size(); ++i)
        {
            if (before.pixels[i] == after.pixels[i])
                continue;
            contrasts.push_back(get_contrast(before.pixels[i], after.pixels[i]));
            if (contrasts.back() > 1.05)
                text.pixels.emplace_back(i, after.pixels[i]);
        }
        if (contrasts.empty()) // scrolled out of its list
            return;
        std::ranges::sort(contrasts);
        if (const double contrast = contrasts[contrasts.size() * 98 / 100]; contrast < min_contrast)
            report(drawing, "has a contrast of " + std::to_string(contrast));
        texts.push_back(std::move(text));

        const auto found = shown.find(drawing.text);
        if (found == shown.end() || !found->second.geometry)
            return;
        const mm_text_geometry& geometry = *found->second.geometry;
        const mm_vec2 corner = get_corner(drawing);
        const float spare = drawing.size.x - geometry.widest_line;
        const auto column = static_cast<uint32_t>(geometry.alignment) % 3; // left, center, right
        const float left = corner.x + spare * static_cast<float>(column) / 2;
        const float right = left + geometry.widest_line;
        const float middle = corner.y + drawing.size.y / 2;
        const float half_line = static_cast<float>(geometry.font->line_height) * geometry.scale / 2;
        if (left < -tolerance || right > ui.size.x + tolerance || middle < half_line - tolerance ||
            middle > ui.size.y - half_line + tolerance)
            report(drawing, "leaves the screen");
        else if (spare < -tolerance)
            report(drawing, "is wider than its frame by " + std::to_string(-spare));
        else if (drawing.clip)
        {
            const float scale = static_cast<float>(width) / ui.size.x;
            const auto clip_left = static_cast<float>(drawing.clip->x) / scale;
            const float clip_right = clip_left + static_cast<float>(drawing.clip->width) / scale;
            if (left < clip_left - tolerance || right > clip_right + tolerance)
                report(drawing, "is cut off");
        }
    }

    mm_ui& ui;
    const int32_t width, height;
    int32_t framebuffer = 0;
    uint32_t background = 0, background_texture = 0;
    std::map<const mm_resource_geometry*, shown_text> shown;
    std::map<const mm_resource_geometry*, mm_color8> last_read;
    std::vector<text_pixels> texts;
    std::set<std::string> faults;
};

struct screen_case
{
    mm_vec2i size;
    bool tries_controls; // They take a while.
};

struct readable_pages_slow : screen_session, testing::WithParamInterface<screen_case>
{
    readable_pages_slow() : screen_session(GetParam().size) {}

    // Checks the page, and then each of its buttons while the pointer is over it and while it is pressed.
    // `act` shows what the game would hide again at its next tick.
    void check(
        const std::string& page, mm_ui& ui, const std::function<void()>& act = [] {})
    {
        session.run(20);
        client.play(
            [&](player_screen& screen)
            {
                act();
                update(ui, 60);
                c_text_reader reader(ui, screen);
                const auto expect_readable = [&](const std::string& state)
                {
                    for (const std::string& fault : reader.find_faults())
                        ADD_FAILURE() << page << state << ": " << fault;
                };
                expect_readable("");
                const std::string size = std::to_string(screen.width) + "x" + std::to_string(screen.height);
                const std::string folder = program_folder() + "/images/";
                std::filesystem::create_directories(folder);
                screen.read_image(); // Drawing a frame again would take longer than all else here.
                EXPECT_TRUE(screen.write_image(folder + "page_" + size + "_" + page + ".png"));
                if (!GetParam().tries_controls)
                    return;
                for (size_t i = 0; i < find_visible<c_ui_element_button>(ui).size(); ++i)
                {
                    const c_ui_element_button& button = *find_visible<c_ui_element_button>(ui)[i];
                    const mm_vec2 pointer = get_pointer_over(ui, button);
                    ui.handle_mouse_move(pointer, {}, 0);
                    if (ui.context.hover_element != &button)
                        continue;
                    update(ui, 25);
                    const std::string name = get_name(button);
                    expect_readable(", pointer over " + name);
                    if (button.press_action != 0 || !button.is_enabled())
                        continue;
                    ui.handle_mouse_button(pointer, 0, press_action);
                    update(ui, 1);
                    expect_readable(", pressed " + name);
                    ui.handle_mouse_move({-0.999f, -0.999f}, {}, 0); // Released elsewhere, so it isn't a click.
                    ui.handle_mouse_button({-0.999f, -0.999f}, 0, 0);
                }
                ui.handle_mouse_move({-0.999f, -0.999f}, {}, 0);
                for (c_ui_element_dropdown_list_base* const list : find_visible<c_ui_element_dropdown_list_base>(ui))
                {
                    for (const bool is_opening : {true, false})
                    {
                        const mm_vec2 pointer = get_pointer_over(ui, *list->open_button);
                        ui.handle_mouse_move(pointer, {}, 0);
                        if (ui.context.hover_element != list->open_button || !list->open_button->is_enabled())
                            break;
                        ui.handle_mouse_button(pointer, 0, press_action);
                        ui.handle_mouse_button(pointer, 0, 0);
                        ui.handle_mouse_move({-0.999f, -0.999f}, {}, 0);
                        update(ui, 25);
                        EXPECT_EQ(list->is_open(), is_opening) << page;
                        if (is_opening)
                            expect_readable(", open list " + std::string(list->get_shown_label().c_str()));
                    }
                }
                ui.clear_interaction();
            });
    }
    void update(mm_ui& ui, int count)
    {
        for (int i = 0; i < count; ++i)
            ui.update(interface_time += mm_ui::step_ms + 1);
    }
    static std::string get_name(const c_ui_element_button& button)
    {
        const mm_ui_element* const tooltip = button.get_tooltip();
        std::vector<c_ui_element_text*> texts;
        if (tooltip)
            collect_visible(*button.get_tooltip(), texts);
        return "button " + std::to_string(button.click_action) +
               (texts.empty() ? "" : " " + std::string(texts[0]->text.c_str()));
    }

    c_game_state& open_editor(e_game_state editor)
    {
        c_game_state_set& states = *client.application.game_states;
        states.edit_request = {origin, 0, {}};
        states.requested_index = editor;
        EXPECT_TRUE(session.run_until([&] { return states.get_settled_state() && states.current_index == editor; }));
        session.run(10);
        return *states.current;
    }
    void play(const std::function<void()>& act)
    {
        client.play([&](player_screen&) { act(); });
    }

    uint32_t interface_time = 0;
};
} // namespace

TEST_P(readable_pages_slow, menus)
{
    c_menu_controller& menus = *client.application.menus;
    c_ui_pause_menu_interface& menu = *menus.pause_menu;
    mm_ui& ui = *menus.ui;
    const mm_string long_name =
        "saves/Storm of the century, before the harbor lights went out and everybody left for the <1>northern islands";
    for (const mm_string& save : {mm_string("saves/bay"), long_name})
        EXPECT_TRUE(client.platform.file_system.write_user_text_file(save + "/scene.xml", "<scene/>"));
    using enum e_pause_menu_state;
    for (const auto& [state, name] : {std::pair(main_page, "pause"),
                                      {save_name, "save"},
                                      {load_game, "load"},
                                      {confirm_delete_save, "delete_save"},
                                      {confirm_quit, "quit"},
                                      {confirm_unsaved_progress, "unsaved"},
                                      {confirm_addon_editor, "return_to_addon_editor"},
                                      {confirm_open_save, "open_save"}})
    {
        play(
            [&]
            {
                menu.load_view->refresh(ui.context);
                menu.load_view->grid->last_clicked = menu.load_view->grid->find_thumbnail(long_name);
                menu.set_state(ui.context, state);
            });
        check(name, ui);
    }
    play([&] { ui.context.post_action(pause_action_settings); });
    for (size_t tab = 0; tab < menu.settings_view->tab_bar->tabs.size(); ++tab)
    {
        play([&] { menu.settings_view->tab_bar->select(tab); });
        check("settings_" + std::to_string(tab), ui);
    }
    play([&] { menu.set_state(ui.context, closed); });
    for (const char* const line : {"Meet me at the dock", "I have the winch, but no rope, and the tide is turning"})
        post_event(client.application.logic_to_game_queue, c_event_logic_to_game_chat_message{"Ada", line});
    play([&] { menu.set_state(ui.context, chat_entry); });
    check("chat", ui);
}

TEST_P(readable_pages_slow, play)
{
    c_game_state_simulation& simulation = *client.application.simulation;
    c_simulation_interface& in_game = *simulation.interface;
    mm_ui& ui = in_game.interface_root;
    const auto show = [&](auto event) { post_event(client.application.logic_to_game_queue, std::move(event)); };

    play([&] { simulation.creative_menu_visible = true; });
    check("creative", ui);
    play([&] { simulation.creative_menu_visible = false; });
    show(c_event_logic_to_game_show_keypad_input{{"Autopilot", "East", "North"}, {12.5f, 3}, 6, 1, 0, {}});
    check("keypad", ui);
    play([&] { in_game.keypad_input->hide(in_game.ui); });

    c_event_logic_to_game_update_inventory_ui inventory;
    for (const auto& [slot, item] : {std::pair(0, c_item_data::inventory_equipment_rope),
                                     {1, c_item_data::inventory_equipment_radio},
                                     {2, c_item_data::inventory_equipment_smg_ammo}})
        inventory.items[slot] = make_full_item(item);
    show(inventory);
    show(c_event_logic_to_game_notification{"REWARD RECEIVED", "You have brought three survivors to the boat yard", 1});
    check("hud", in_game.hud_root);

    c_event_logic_to_game_update_interactable_tooltip target;
    target.data.text = "Fire Extinguisher\n[e] Pick up";
    target.data.has_health = target.data.show_health = true;
    target.data.health = 40;
    check("helm", ui,
          [&]
          {
              in_game.driving_controls->is_visible = true;
              in_game.driving_controls->set_content(ui.context, "Helm", "[w/s] Engine (ahead/astern): -100%");
          });
    check("target", ui, [&] { in_game.show_target(target.data); });
    play([&] { in_game.hide_target(true); });

    play([&] { in_game.player_list->is_visible = true; });
    check("players", ui);
    play([&] { in_game.player_list->is_visible = false; });
    show(c_event_logic_to_game_set_is_in_bed{true});
    check("sleep", ui);
    show(c_event_logic_to_game_set_is_in_bed{false});
    play([&] { in_game.incapacitated_menu->is_visible = true; });
    check("incapacitated", ui);
    play([&] { in_game.incapacitated_menu->is_visible = false; });
    play([&] { simulation.photo_mode_active = true; });
    for (uint32_t page = 0; page < c_ui_photo_mode::page_count; ++page)
        check("photo_" + std::to_string(page), ui,
              [&]
              {
                  in_game.photo_mode->tab_selector->set_index(page, true);
                  in_game.photo_mode->apply_action(ui.context, c_photo_mode_actions().tab);
              });

    g_is_gamepad_used = true; // Its buttons have longer names.
    check("photo_gamepad", ui);
    play([&] { simulation.photo_mode_active = false; });
    show(c_event_logic_to_game_set_is_in_bed{true});
    check("sleep_gamepad", ui);
    show(c_event_logic_to_game_set_is_in_bed{false});
    show(std::move(inventory));
    check("hud_gamepad", in_game.hud_root);
}

TEST_P(readable_pages_slow, map)
{
    c_mission_map& map = *client.application.menus->mission_map;
    mm_ui& ui = map.root;
    post_event(client.application.logic_to_game_queue, c_event_logic_to_game_toggle_map{});
    session.run(5);
    play([&] { map.screen->purchase_view->set_values(ui.context, 20000, 30000); });
    for (const auto& [view, name] : {std::pair(e_map_view::none, "map"),
                                     {e_map_view::research, "research"},
                                     {e_map_view::purchase, "purchase"},
                                     {e_map_view::fast_travel, "fast_travel"},
                                     {e_map_view::workbench, "take_to_workbench"},
                                     {e_map_view::confirm_clean_up, "clean_up"},
                                     {e_map_view::begin_research, "begin_research"}})
    {
        play([&] { map.screen->set_view_mode(ui.context, view, true); });
        check(name, ui);
    }
    play(
        [&]
        {
            map.screen->set_view_mode(ui.context, e_map_view::none, true);
            map.screen->context_menu->open(ui.context, {true, true, true}, {});
        });
    check("context_menu", ui);
    play([&] { map.screen->context_menu->close(); });
    for (const bool is_mission : {true, false})
        check(is_mission ? "mission" : "place", ui,
              [&]
              {
                  map.hover.kind = map_hover_object;
                  map.hover.title = "Survivor";
                  map.hover.text = "Bring them to the boat yard";
                  map.hover.flag_1 = is_mission;
                  map.update(*client.application.scene, interface_time);
              });
}

TEST_P(readable_pages_slow, vehicle_editor)
{
    auto& state = static_cast<c_game_state_vehicle_editor&>(open_editor(e_game_state::vehicle_editor));
    c_vehicle_editor& editor = *state.editor;
    using enum e_editor_page;
    for (const auto& [page, name] : {std::pair(main, "build"),
                                     {load, "load_vehicle"},
                                     {save, "save_vehicle"},
                                     {confirm_delete, "delete_vehicle"},
                                     {save_name, "vehicle_name"},
                                     {confirm_overwrite, "overwrite_vehicle"},
                                     {export_name, "export"},
                                     {workshop_upload, "workshop"},
                                     {statistics, "statistics"},
                                     {load_error, "load_error"},
                                     {missing_components, "missing_components"},
                                     {spawn_blocked, "spawn_blocked"}})
    {
        play([&] { editor.set_page(page); });
        check(name, *state.ui);
    }
    play(
        [&]
        {
            mm_string boat;
            EXPECT_FALSE(
                client.platform.file_system.read_text_file(mm_file_root::rom, "data/vehicles/fishing_boat.xml", boat));
            editor.enter({"bench", {}, {80, 80, 80}}, mm_buffer(boat.c_str(), boat.length()));
            editor.set_page(main);
        });
    using enum e_editor_tool;
    for (const auto& [tool, name] : {std::pair(erase, "erase"),
                                     {select, "select"},
                                     {move, "move"},
                                     {logic, "logic_view"},
                                     {merge, "merge"},
                                     {selection_grid, "selection_grid"},
                                     {paint, "paint"}})
    {
        play([&] { editor.set_tool(tool); });
        check(name, *state.ui);
    }
    play(
        [&]
        {
            editor.set_tool(select);
            editor.selected_component = c_editor_cell{{0, 7, 4}, editor.document.vehicle->bodies[0]->unique_id};
        });
    check("properties", *state.ui);
    constexpr mm_pointer_event middle = {{0.05f, -0.15f}}, aside = {{-0.2f, -0.4f}}; // both over the boat
    play(
        [&]
        {
            editor.set_tool(place);
            editor.placement.choose_definition(*seen.tech_tree->find_definition("01_block"));
            client.application.on_mouse_move(middle, {0.01f, 0}, 0);
        });
    check("held_part", *state.ui);
    play(
        [&]
        {
            client.application.on_mouse_move(middle, {0.01f, 0}, 0);
            client.application.on_mouse_button(middle, 0, press_action);
            client.application.on_mouse_move(aside, {0.01f, 0}, 0);
        });
    check("dragged_parts", *state.ui);
    play(
        [&]
        {
            client.application.on_mouse_button(aside, 0, 0);
            state.panels->panel->set_inventory_open(state.ui->context, true);
        });
    check("inventory", *state.ui);
    play(
        [&]
        {
            c_ui_vehicle_component_data_table& table = *state.panels->panel->chooser->info->table;
            for (const auto& part : seen.tech_tree->definitions)
            {
                show_component_data(state.ui->context, table, *part, part->mass);
                for (const c_ui_element_text* const text : find_visible<c_ui_element_text>(table))
                {
                    const float round_ends = text->look.alignment == e_ui_anchor::centre ? 0.03f : 0; // of a badge
                    EXPECT_LE(text->get_text_width() + round_ends, text->size.x)
                        << part->name << ": " << text->text.c_str();
                }
            }
        });
    play([&] { state.panels->panel->chooser->search_box->set_text(state.ui->context, "no such part"); });
    check("nothing_found", *state.ui);
}

TEST_P(readable_pages_slow, microcontroller_editor)
{
    auto& state = static_cast<c_game_state_vehicle_editor&>(open_editor(e_game_state::vehicle_editor));
    const std::string design_xml = std::regex_replace(script_microcontroller_xml("function onTick()\nend"),
                                                      std::regex("microprocessor_definition"), "microprocessor");
    EXPECT_TRUE(client.platform.file_system.write_user_text_file("autopilot.xml", mm_string(design_xml)));
    play([&] { state.ui->context.post_action(static_cast<uint32_t>(e_editor_action::open_microcontroller_editor)); });
    session.run(5);
    play([&] { EXPECT_TRUE(state.microcontroller->load(mm_file_root::user, "autopilot.xml")); });
    using enum e_microprocessor_screen;
    for (const auto& [screen, name] : {std::pair(design, "design"),
                                       {logic, "logic"},
                                       {script, "script"},
                                       {load, "load_microcontroller"},
                                       {save, "save_microcontroller"},
                                       {save_as, "microcontroller_name"},
                                       {confirm_new, "new_microcontroller"},
                                       {confirm_delete, "delete_microcontroller"},
                                       {confirm_update, "update_microcontroller"}})
    {
        play([&] { state.microcontroller->set_screen(screen); });
        check(name, *state.ui);
    }
}

TEST_P(readable_pages_slow, addon_editor)
{
    auto& state = static_cast<c_game_state_mission_editor&>(open_editor(e_game_state::mission_editor));
    play(
        [&]
        {
            state.document->add_location({.tile = "data/tiles/island12.xml", .name = "Bay"});
            state.panel->clicked_location = state.document->addon.locations[0].id;
            state.panel->show_locations(state.ui->context);
            EXPECT_TRUE(state.document->save("Storm"));
            state.panel->name_box->set_text(state.ui->context, "Storm");
        });
    using enum e_mission_editor_mode;
    for (const auto& [mode, name] : {std::pair(overview, "addon"),
                                     {load, "load_addon"},
                                     {save, "save_addon"},
                                     {save_name, "addon_name"},
                                     {confirm_discard, "discard_addon"},
                                     {confirm_test, "test_addon"},
                                     {choose_vehicle, "addon_vehicle"},
                                     {script, "addon_script"}})
    {
        play([&] { state.set_mode(mode); });
        check(name, *state.ui);
    }
    for (const auto& [action, name] : {std::pair(mission_action_save_as, "overwrite_addon"),
                                       {mission_action_request_delete_location, "delete_location"},
                                       {mission_action_location_settings, "location"},
                                       {mission_action_edit_location, "location_view"}})
    {
        play([&] { state.ui->context.post_action(action); });
        check(name, *state.ui);
    }
    play(
        [&]
        {
            state.document->add_component(e_addon_component_type::zone, {});
            state.select_component(1);
        });
    for (const auto& [mode, name] : {std::pair(component, "component"), {pick_parent, "parent"}, {place, "place"}})
    {
        play([&] { state.set_mode(mode); });
        check(name, *state.ui);
    }
}

TEST_P(readable_pages_slow, character_editor)
{
    auto& state = static_cast<c_game_state_character_editor&>(open_editor(e_game_state::character_editor));
    check("character", *state.ui);
}

struct menu_tooltips_slow : screen_session
{
};

TEST_F(menu_tooltips_slow, go_when_their_button_opens_a_dialog)
{
    c_menu_controller& menus = *client.application.menus;
    mm_ui& ui = *menus.ui;
    uint32_t time = 0;
    const auto act = [&](const std::function<void()>& input)
    {
        client.play(
            [&](player_screen&)
            {
                input();
                for (int i = 0; i < 60; ++i)
                    menus.update_interface(time += mm_ui::step_ms + 1);
            });
    };
    act([&] { menus.toggle_pause_menu(); });
    const auto buttons = find_visible<c_ui_element_button>(ui);
    const auto quit = std::ranges::find(buttons, uint32_t{pause_action_quit}, &c_ui_element_button::click_action);
    ASSERT_NE(quit, buttons.end());
    const mm_vec2 pointer = get_pointer_over(ui, **quit);
    act([&] { client.application.on_mouse_move({pointer}, {}, 0); });
    EXPECT_TRUE((*quit)->get_tooltip()->is_visible);
    for (const int32_t action : {press_action, 0})
        act([&] { client.application.on_mouse_button({pointer}, 0, action); });
    EXPECT_EQ(menus.pause_menu->get_state(), e_pause_menu_state::confirm_quit);
    EXPECT_FALSE((*quit)->get_tooltip()->is_visible);
}

INSTANTIATE_TEST_SUITE_P(sizes, readable_pages_slow,
                         testing::Values(screen_case{{1280, 720}, true}, screen_case{{1280, 800}, false},
                                         screen_case{{1024, 768}, true}, screen_case{{2560, 1080}, false}),
                         [](const auto& screen)
                         {
                             const mm_vec2i size = screen.param.size;
                             return std::to_string(size.x) + "x" + std::to_string(size.y);
                         });
