#include "editor/microcontroller/script_panel.h"

#include "editor/microcontroller/microprocessor_actions.h"
#include "logic/lua/lua_script.h"
#include "render/base/ui/bitmap_font.h"
#include "ui/screens/screen_parts.h"
#include "ui/widgets/containers/ui_element_tab_button_group.h"
#include "ui/widgets/containers/ui_element_view_container.h"
#include "ui/widgets/text/ui_element_editbox_adv.h"

static constexpr char default_microprocessor_script[] =
    "-- Tick function that will be executed every logic tick\n"
    "function onTick()\n"
    "\tvalue = input.getNumber(1)\t\t\t -- Read the first number from the script's composite input\n"
    "\toutput.setNumber(1, value * 10)\t\t-- Write a number to the script's composite output\n"
    "end\n"
    "\n"
    "-- Draw function that will be executed when this script renders to a screen\n"
    "function onDraw()\n"
    "\tw = screen.getWidth()\t\t\t\t  -- Get the screen's width and height\n"
    "\th = screen.getHeight()\t\t\t\t\t\n"
    "\tscreen.setColor(0, 255, 0)\t\t\t -- Set draw color to green\n"
    "\tscreen.drawCircleF(w / 2, h / 2, 30)   -- Draw a 30px radius circle in the center of the screen\n"
    "end";

static constexpr char microprocessor_script_help[] =
    "-- onTick() runs once per logic tick. It reads and writes the composite channels 1 to 32:\n"
    "input.getBool(channel)\ninput.getNumber(channel)\n"
    "output.setBool(channel, value)\noutput.setNumber(channel, value)\n\n"
    "-- The script starts afresh whenever the vehicle is loaded, and for each player who comes near it.\n"
    "-- A Memory Register keeps its number, which is the same for all.\n\n"
    "-- Property components are read by their name:\n"
    "property.getBool(name)\nproperty.getNumber(name)\nproperty.getText(name)\n\n"
    "-- onDraw() runs for each monitor that the video output reaches. Points are pixels from the top left:\n"
    "screen.getWidth()   screen.getHeight()\nscreen.setColor(red, green, blue, alpha)\nscreen.drawClear()\n"
    "screen.drawLine(x1, y1, x2, y2)\n"
    "screen.drawRect(x, y, width, height)   screen.drawCircle(x, y, radius)\n"
    "screen.drawTriangle(x1, y1, x2, y2, x3, y3)\n"
    "screen.drawRectF, drawCircleF, drawTriangleF   -- the same, filled\n"
    "screen.drawText(x, y, text)\n"
    "screen.drawTextBox(x, y, width, height, text, horizontal, vertical)   -- each -1, 0 or 1\n\n"
    "-- Maps: x and y are meters in the world, and zoom is the width in kilometers:\n"
    "screen.drawMap(x, y, zoom)\n"
    "screen.setMapColorOcean(red, green, blue, alpha)   -- also Shallows, Land, Grass, Sand, Snow, Rock, Gravel\n"
    "x, y = map.screenToMap(map_x, map_y, zoom, width, height, pixel_x, pixel_y)\n"
    "x, y = map.mapToScreen(map_x, map_y, zoom, width, height, x, y)\n\n"
    "-- Shows what a radar or a sonar finds, with your vehicle in the middle of the monitor. Link the Contacts to\n"
    "-- a composite input of the microcontroller, and that to this script. The screen's edge is 8000 m away:\n"
    "dots = {}\n"
    "function onTick()\n"
    "    for i = 1, 8 do\n"
    "        if input.getBool(i) then\n"
    "            table.insert(dots, {input.getNumber(4 * i - 3) / 8000, input.getNumber(4 * i - 2) * 2 * math.pi})\n"
    "        end\n"
    "    end\n"
    "    while #dots > 32 do table.remove(dots, 1) end\n"
    "end\n"
    "function onDraw()\n"
    "    local x, y = screen.getWidth() / 2, screen.getHeight() / 2\n"
    "    screen.setColor(0, 255, 0)\n"
    "    for _, dot in ipairs(dots) do\n"
    "        screen.drawCircleF(x + y * dot[1] * math.sin(dot[2]), y - y * dot[1] * math.cos(dot[2]), 1)\n"
    "    end\n"
    "end\n\n"
    "-- httpReply(port, request, reply) gets the answers of a program on the player's own computer:\n"
    "async.httpGet(port, path)";

const c_script_panel_settings microprocessor_script_settings = {
    default_microprocessor_script, microprocessor_script_help,
    c_ui_element_editbox_adv_text::microcontroller_max_length, mc_action_back};

c_ui_microprocessor_script_panel::c_ui_microprocessor_script_panel(const c_script_panel_settings& settings)
    : c_ui_element_composite_ext({}, {2.6f, 1.85f}, e_ui_anchor::centre), settings(settings)
{
}

void c_ui_microprocessor_script_panel::init(mm_ui_draw_context& ui)
{
    tabs = &add<c_ui_element_tab_button_group>(ui, {}, {size.x, 0.1f}, e_ui_anchor::top_left);
    tabs->add_tab(ui, "Script");
    tabs->add_tab(ui, "Help");
    add<c_ui_label_button>(ui, {}, {0.3f, ui_size::row}, e_ui_anchor::bottom_right, "DONE", settings.done_action,
                           ui_color::grey);
    code = &add<c_ui_element_editbox_adv>(ui, {0, -0.13f}, {size.x, 1.6f}, e_ui_anchor::top_left, true, false);
    code->editor->max_length = settings.max_length;
    help = &add<c_ui_element_editbox_adv>(ui, code->position, code->size, e_ui_anchor::top_left, true, true);
    help->editor->set_text(ui, settings.help);
    help->is_visible = false;
    error_line = &add<c_ui_element_text>(ui, {}, {size.x - 0.35f, ui_size::row}, e_ui_anchor::bottom_left, "",
                                         ui_look::plain(e_ui_anchor::left));
}

void c_ui_microprocessor_script_panel::open_script(mm_ui_draw_context& ui, const mm_string& script)
{
    tabs->select(0);
    code->editor->set_text(ui, script.empty() ? mm_string(settings.default_script) : script);
    show_error(ui, find_lua_syntax_error(checked_script = get_script()));
}

const mm_string& c_ui_microprocessor_script_panel::get_script() const
{
    return code->editor->get_text();
}

void c_ui_microprocessor_script_panel::show_error(mm_ui_draw_context& ui, const mm_string& error)
{
    const bool is_full = get_script().length() >= settings.max_length; // A longer paste has lost its end.
    mm_string text = error.empty() ? mm_string("no errors detected") : escape_style_tags(error);
    if (is_full)
        text = "The script is full (" + mm_string::from_int(static_cast<int32_t>(settings.max_length), "%u") +
               " characters). " + text;
    error_line->set_text(ui, text);
    error_line->set_color(ui, error.empty() && !is_full ? ui_color::light : ui_color::error);
}

void c_ui_microprocessor_script_panel::update(mm_ui_draw_context& ui)
{
    code->is_visible = tabs->get_selected_index() == 0;
    help->is_visible = !code->is_visible;
    c_ui_element_composite_ext::update(ui);
    close_with_escape(ui, *this, settings.done_action);
    if (get_script() != checked_script.view())
        show_error(ui, find_lua_syntax_error(checked_script = get_script()));
}
