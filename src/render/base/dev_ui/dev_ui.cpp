#include "render/base/dev_ui/dev_ui.h"

#include "foundation/log.h"
#include "platform/input/key_codes.h"
#include "platform/platform.h"
#include "render/base/resources/resource_texture.h"
#include "render/base/ui/ui_drawer.h"

static constexpr int32_t dev_text_height = 8, dev_item_height = 20;

static mm_vec2 to_float_pixels(mm_vec2i pixels)
{
    return {static_cast<float>(pixels.x), static_cast<float>(pixels.y)};
}

mm_dev_ui_element::~mm_dev_ui_element()
{
    if (!root)
        return;
    if (root->hover_element == this)
        root->hover_element = nullptr;
    if (root->focus_element == this)
        root->focus_element = nullptr;
}

void mm_dev_ui_element::init_once()
{
    if (!std::exchange(is_initialised, true))
        init();
    init_children();
}

void mm_dev_ui_element::draw_box(mm_vec2i origin, mm_color8 color) const
{
    root->drawings.push_back({to_float_pixels(origin), to_float_pixels(size), color});
}

// ---- Composites ----

void mm_dev_ui_composite::remove_child(const mm_dev_ui_element& child)
{
    const auto found = std::ranges::find(children, &child, &std::unique_ptr<mm_dev_ui_element>::get);
    if (found == children.end())
        return;
    (*found)->release();
    children.erase(found);
}

mm_vec2i mm_dev_ui_composite::get_child_offset(const mm_dev_ui_element& child) const
{
    const int32_t column = static_cast<int32_t>(child.anchor) % 3, row = static_cast<int32_t>(child.anchor) / 3;
    return child.position + mm_vec2i{(size.x - child.size.x) * column / 2, (size.y - child.size.y) * (2 - row) / 2};
}

void mm_dev_ui_composite::init_children()
{
    for (const auto& child : children)
        child->init_once();
}

void mm_dev_ui_composite::release()
{
    for (const auto& child : children)
        child->release();
    children.clear();
}

void mm_dev_ui_composite::layout()
{
    for (const auto& child : children)
        child->layout();
}

void mm_dev_ui_composite::update()
{
    for (const auto& child : children)
        child->update();
}

void mm_dev_ui_composite::render(mm_vec2i origin)
{
    for (const auto& child : children)
    {
        if (is_visible && child->is_visible)
            child->render(origin + get_child_offset(*child));
    }
}

mm_dev_ui_element* mm_dev_ui_composite::find_element_at(mm_vec2i origin, mm_vec2i point)
{
    for (const auto& child : children)
    {
        const mm_vec2i low = origin + get_child_offset(*child), high = low + child->size;
        if (!is_visible || !child->is_visible || point.x < low.x || point.y < low.y || point.x >= high.x ||
            point.y >= high.y)
            continue;
        if (mm_dev_ui_element* const found = child->find_element_at(low, point))
            return found;
    }
    return nullptr;
}

mm_dev_ui_layout_column::mm_dev_ui_layout_column(e_ui_anchor column_anchor, mm_vec2i offset, int32_t width,
                                                 int32_t spacing, int32_t margin, mm_color8 background)
    : spacing(spacing), margin(margin), background(background)
{
    anchor = column_anchor;
    position = offset;
    size.x = width;
}

void mm_dev_ui_layout_column::layout()
{
    int32_t height = margin;
    for (const auto& child : get_children())
    {
        if (!child->is_visible)
            continue;
        child->anchor = e_ui_anchor::top_left;
        child->position = {margin, -height};
        child->size.x = size.x - 2 * margin;
        child->layout();
        height += child->size.y + (child != get_children().back() ? spacing : 0);
    }
    size.y = height + margin;
}

void mm_dev_ui_layout_column::render(mm_vec2i origin)
{
    if (background.a != 0)
        draw_box(origin, background);
    mm_dev_ui_composite::render(origin);
}

mm_dev_ui_layout_column& mm_dev_ui_layout_row::add_column()
{
    return add<mm_dev_ui_layout_column>(e_ui_anchor::top_left, mm_vec2i(), 0, spacing, 0, mm_color8{0, 0, 0, 0});
}

void mm_dev_ui_layout_row::layout()
{
    const auto count = static_cast<int32_t>(get_children().size());
    int32_t x = 0;
    size.y = 0;
    for (const auto& column : get_children())
    {
        column->position = {x, 0};
        column->size.x = (size.x - (count - 1) * spacing) / count;
        column->layout();
        x += column->size.x + spacing;
        size.y = std::max(size.y, column->size.y);
    }
}

// ---- Items ----

mm_dev_ui_item_text::mm_dev_ui_item_text(const mm_string& text) : text(text)
{
    size.y = dev_text_height;
}

void mm_dev_ui_item_text::init()
{
    geometry.font = &root->font;
    geometry.line_spacing = 2;
    geometry.styles[1] = {{172, 172, 172, 255}};
    layout();
}

void mm_dev_ui_item_text::layout()
{
    geometry.alignment = alignment;
    geometry.box = to_float_pixels({(size.x + 1) / 2 * 2, (size.y + 1) / 2 * 2});
    geometry.set_text(root->resource_manager, text);
}

void mm_dev_ui_item_text::set_text(const mm_string& new_text)
{
    if (text == new_text)
        return;
    text = new_text;
    layout();
}

void mm_dev_ui_item_text::render(mm_vec2i origin)
{
    if (!geometry.geometry)
        return;
    // Place the mesh's center so that the glyphs start on whole pixels.
    mm_vec2 centre = to_float_pixels(origin + mm_vec2i{size.x / 2, size.y / 2});
    if (static_cast<uint32_t>(alignment) % 3 == 1)
        centre.x += std::fmod(geometry.widest_line / 2, 1.0f);
    if (static_cast<uint32_t>(alignment) / 3 == 1)
        centre.y += std::fmod(geometry.total_height / 2, 1.0f);
    root->drawings.push_back({centre, {}, {255, 255, 255, 255}, geometry.geometry, {root->font_texture}});
}

mm_dev_ui_item_editbox::mm_dev_ui_item_editbox(const mm_string& text, uint32_t action_id)
    : mm_dev_ui_item_text(text), action_id(action_id)
{
    size.y = dev_item_height;
    alignment = e_ui_anchor::centre;
}

void mm_dev_ui_item_editbox::render(mm_vec2i origin)
{
    draw_box(origin, has_focus() ? root->editing : is_hovered ? root->hover : root->normal);
    mm_dev_ui_item_text::render(origin);
}

bool mm_dev_ui_item_editbox::handle_char(uint32_t character)
{
    if (character > 127)
        return false;
    mm_string longer = get_text();
    longer += static_cast<char>(character);
    set_text(longer);
    return true;
}

bool mm_dev_ui_item_editbox::handle_key(int32_t key, int32_t action)
{
    if (action == press_action && is_enter_key(key))
        root->actions.push_back(action_id);
    else if (action == press_action && key == key_backspace && !get_text().empty())
        set_text(get_text().view().substr(0, get_text().length() - 1));
    return true;
}

mm_dev_ui_item_button_press::mm_dev_ui_item_button_press(const mm_string& text, uint32_t press_action,
                                                         uint32_t release_action)
    : mm_dev_ui_item_text(text), press_action_id(press_action), release_action_id(release_action)
{
    size.y = dev_item_height;
    alignment = e_ui_anchor::centre;
}

void mm_dev_ui_item_button_press::post_action(uint32_t action)
{
    if (action != 0)
        root->actions.push_back(action);
}

void mm_dev_ui_item_button_press::render(mm_vec2i origin)
{
    draw_box(origin, is_active() ? root->active : is_enabled && is_hovered ? root->hover : root->normal);
    mm_dev_ui_item_text::render(origin);
}

void mm_dev_ui_item_button_press::on_press()
{
    if (!is_enabled)
        return;
    has_new_press = true;
    post_action(press_action_id);
}

void mm_dev_ui_item_button_press::on_release()
{
    if (!is_enabled)
        return;
    post_action(release_action_id);
    if (callback)
        callback();
}

void mm_dev_ui_item_button_toggle::on_press()
{
    if (!is_enabled)
        return;
    has_new_press = true;
    is_toggled = !is_toggled;
    post_action(is_toggled ? press_action_id : release_action_id);
}

mm_dev_ui_item_selector::mm_dev_ui_item_selector()
{
    size.y = dev_item_height;
}

void mm_dev_ui_item_selector::init()
{
    label = &add<mm_dev_ui_item_text>("");
    label->anchor = label->alignment = e_ui_anchor::centre;
    const auto add_button = [this](const char* text, e_ui_anchor side, bool is_next)
    {
        auto& button = add<mm_dev_ui_item_button_press>(text, 0u, 0u);
        button.anchor = side;
        button.size.x = dev_item_height;
        button.callback = [=, this]
        { select(selected_index + (is_next ? 1 : static_cast<uint32_t>(options.size()) - 1)); };
    };
    add_button("-", e_ui_anchor::left, false);
    add_button("+", e_ui_anchor::right, true);
    layout();
    select(selected_index);
}

void mm_dev_ui_item_selector::layout()
{
    if (label)
        label->size = {size.x - 2 * dev_item_height, size.y};
    mm_dev_ui_composite::layout();
}

void mm_dev_ui_item_selector::add_option(uint32_t value, const mm_string& name)
{
    options.push_back({name, value});
    select(selected_index);
}

void mm_dev_ui_item_selector::select(uint32_t index)
{
    if (options.empty())
        return;
    selected_index = index % static_cast<uint32_t>(options.size());
    if (label)
        label->set_text("(" + std::to_string(selected_index + 1) + "/" + std::to_string(options.size()) + ") " +
                        options[selected_index].name);
}

// ---- The root ----

mm_dev_ui::mm_dev_ui(mm_platform& platform, mm_resource_manager& resource_manager)
    : resources{resource_manager}, platform(platform), drawer(std::make_unique<mm_ui_drawer>(resource_manager))
{
    root = &resources;
    anchor = e_ui_anchor::bottom_left;
    camera.transform.columns[3].xyz.z = -10;
    fit_to_framebuffer();

    if (!resources.font.load(platform.file_system, "small.xml", mm_file_root::system))
        log_once("Can't read the font system/small.xml");
    const mm_texture_modes modes = {.magnification = e_texture_filter::nearest};
    resources.font_texture = resource_manager.create_texture(mm_file_root::system, "small_0.txtr", modes);
    resources.icon_texture = resource_manager.create_texture(mm_file_root::system, "icons.txtr", modes);

    constexpr float icon_texture_size = 64;
    constexpr mm_vec2 icon_rectangles[4][2] = {
        {{1, 51}, {1, 16}}, {{23, 32}, {17, 26}}, {{11, 22}, {17, 26}}, {{1, 10}, {17, 26}}}; // Corner and size.
    for (uint32_t i = 0; i < 4; ++i)
    {
        const auto& [corner, extent] = icon_rectangles[i];
        resources.icons[i] = {resources.icon_texture, corner / icon_texture_size,
                              (corner + extent) / icon_texture_size};
    }
}

mm_dev_ui::~mm_dev_ui()
{
    release();
    resources.resource_manager.textures.release_resource(resources.font_texture);
    resources.resource_manager.textures.release_resource(resources.icon_texture);
    root = nullptr; // The base's destructor runs after `resources` is gone.
}

void mm_dev_ui::fit_to_framebuffer()
{
    size = {platform.framebuffer_width, platform.framebuffer_height};
    camera.set_bounds(0, static_cast<float>(size.x), 0, static_cast<float>(size.y));
    camera.update();
}

void mm_dev_ui::refresh()
{
    layout();
    init_once();
}

void mm_dev_ui::render()
{
    fit_to_framebuffer();
    resources.drawings.clear();
    render({});
    drawer->draw(resources.drawings, camera.view_projection);
}

bool mm_dev_ui::handle_mouse_move(mm_vec2 pointer, mm_vec2 moved)
{
    const auto to_pixels = [this](float x, float y) -> mm_vec2i
    {
        return {static_cast<int32_t>(std::floor(x * 0.5f * static_cast<float>(size.x) + 0.5f)),
                static_cast<int32_t>(std::floor(y * 0.5f * static_cast<float>(size.y) + 0.5f))};
    };
    mm_dev_ui_element* const hit = find_element_at({}, to_pixels(pointer.x + 1, 1 - pointer.y));
    if (mm_dev_ui_element* const old = std::exchange(resources.hover_element, hit); old != hit)
    {
        if (old)
        {
            old->is_hovered = false;
            old->on_hover_end();
        }
        if (hit)
        {
            hit->is_hovered = true;
            hit->on_hover_begin();
        }
    }
    if (!is_button_held || !resources.focus_element)
        return false;
    resources.focus_element->on_drag(to_pixels(moved.x, moved.y));
    return true;
}

bool mm_dev_ui::handle_mouse_button(int32_t button, int32_t action)
{
    const bool is_press = action == press_action;
    if (button != 0 || std::exchange(is_button_held, is_press) == is_press)
        return false;
    mm_dev_ui_element*& focus = resources.focus_element;
    if (!is_press)
    {
        if (!focus)
            return false;
        focus->is_pressed = false;
        focus->on_release();
        return true;
    }
    if (focus)
        focus->on_focus_end();
    focus = resources.hover_element;
    if (!focus)
        return false;
    focus->is_pressed = true;
    focus->on_focus_begin();
    focus->on_press();
    return true;
}

bool mm_dev_ui::handle_char(uint32_t character)
{
    return resources.focus_element && resources.focus_element->handle_char(character);
}

bool mm_dev_ui::handle_key(int32_t key, int32_t action)
{
    return resources.focus_element && resources.focus_element->handle_key(key, action);
}
