#include "ui/widgets/panels/ui_element_file_grid.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/containers/ui_element_tool_shelf.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/date_text.h"
#include "ui/widgets/ui_helpers.h"

static constexpr float file_cell_margin = 0.05f;
static constexpr c_button_colors file_cell_colors = {ui_color::none, ui_color::blue, ui_color::dark_orange};

c_ui_element_file_thumbnail::c_ui_element_file_thumbnail(mm_vec2 size, const mm_string& name, int64_t time,
                                                         const mm_string& path, const c_ui_image_file& picture_file,
                                                         uint32_t open_action_id, uint32_t delete_action_id)
    : c_ui_element_composite_ext({}, size, e_ui_anchor::top_left),
      name(name),
      path(path),
      time(time),
      picture_file(picture_file),
      open_action_id(open_action_id),
      delete_action_id(delete_action_id)
{
}

void c_ui_element_file_thumbnail::init(mm_ui_draw_context& ui)
{
    const float side = size.x - 2 * ui_size::gap;
    const auto add_row = [&](float y, const char* icon, const mm_string& text)
    {
        return &add<c_ui_element_text_icon>(ui, {0, y}, {size.x, ui_size::row}, e_ui_anchor::bottom, icon, text,
                                            e_circle_style::none, ui_look::small(e_ui_anchor::right));
    };
    open_button = &add<c_ui_element_rectangle_button>(ui, {}, size, e_ui_anchor::top_left, open_action_id,
                                                      file_cell_colors, false);
    picture_frame = &add<c_ui_element_composite_ext>(ui, {0, -ui_size::gap}, {side, side}, e_ui_anchor::top);
    loading_icon = &add<c_ui_element_loading_icon>(ui, {0, (ui_size::button - side) / 2 - ui_size::gap},
                                                   ui_size::button, e_ui_anchor::top);
    loading_icon->color = with_opacity(ui_color::orange, 64);
    loading_icon->is_visible = false;
    name_row = add_row(ui_size::row, "messages", escape_style_tags(name));
    date_row = add_row(0, "calendar", format_date_time(time));
    delete_button = &add_child(ui, create_point_button_with_tooltip({"trash", get_localized_text(e_text::delete_item),
                                                                     e_ui_side::above, delete_action_id},
                                                                    ui, e_ui_anchor::top_right, {}));
    delete_button->is_visible = delete_action_id != 0;
    fit_name(ui);
}

// Shows the text, or as much of it as these lines hold. Returns whether it had to be cut.
static bool show_cut_text(mm_ui_draw_context& ui, c_ui_element_text& label, const mm_string& whole, uint32_t max_lines)
{
    label.set_text(ui, "X");
    const float max_height = (static_cast<float>(max_lines) + 0.5f) * label.geometry.total_height;
    const auto fits = [&](const mm_string& text)
    {
        label.set_text(ui, escape_style_tags(text));
        return label.geometry.total_height <= max_height;
    };
    if (fits(whole))
        return false;
    const auto cut_at = [&](uint32_t length) { return whole.substr(0, static_cast<int32_t>(length)) + "..."; };
    uint32_t shortest = 0, longest = whole.length();
    while (longest - shortest > 1)
    {
        const uint32_t middle = (shortest + longest) / 2;
        (fits(cut_at(middle)) ? shortest : longest) = middle;
    }
    label.set_text(ui, escape_style_tags(cut_at(shortest)));
    return true;
}

// A name that is cut is shown on hover.
void c_ui_element_file_thumbnail::fit_name(mm_ui_draw_context& ui)
{
    is_name_cut = show_cut_text(ui, *name_row->label, name, 1);
    if (is_name_cut)
        set_description(ui, "");
}

void c_ui_element_file_thumbnail::update(mm_ui_draw_context& ui)
{
    loading_icon->is_visible = awaiting_picture;
    if (description && open_button->is_hovered)
        description->show();
    else if (description)
        description->hide(false);
    c_ui_element_composite_ext::update(ui);
}

void c_ui_element_file_thumbnail::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    opacity = new_opacity;
    set_all_visible(ui, opacity, {open_button, picture, name_row, date_row, loading_icon, extra, description});
    delete_button->set_visible(ui, delete_action_id != 0 ? opacity : 0);
    is_visible = opacity != 0;
}

mm_string c_ui_element_file_thumbnail::get_caption() const
{
    return get_short_name(name) + "\n" + format_date_time(time);
}

void c_ui_element_file_thumbnail::set_time(mm_ui_draw_context& ui, int64_t new_time)
{
    time = new_time;
    show_price(ui, is_price_shown);
}

void c_ui_element_file_thumbnail::show_price(mm_ui_draw_context& ui, bool show)
{
    is_price_shown = show;
    date_row->set_icon(ui, show ? "money" : "calendar");
    date_row->set_text(ui, show ? price : format_date_time(time));
}

void c_ui_element_file_thumbnail::set_picture_path(mm_ui_draw_context& ui, const mm_string& picture_path,
                                                   mm_file_root root)
{
    const bool was_shown = is_picture_shown();
    set_picture_shown(ui, false);
    picture_file.path = picture_path;
    picture_file.root = root;
    set_picture_shown(ui, was_shown);
}

void c_ui_element_file_thumbnail::set_picture_shown(mm_ui_draw_context& ui, bool show)
{
    if (show == is_picture_shown())
        return;
    if (!show)
        return picture_frame->remove_child(ui, *std::exchange(picture, nullptr));
    picture =
        &picture_frame->add<c_ui_element_image>(ui, {}, picture_frame->size, e_ui_anchor::top, ui_color::pure_white,
                                                picture_file.path.empty() ? c_ui_image_file() : picture_file);
    picture->set_visible(ui, opacity);
}

void c_ui_element_file_thumbnail::set_description(mm_ui_draw_context& ui, const mm_string& text)
{
    constexpr float width = 0.56f;
    constexpr uint32_t max_lines = 15; // There is room for them above or below any cell.
    const mm_string whole_name = is_name_cut ? name + (text.empty() ? "" : "\n") : mm_string();
    if (description)
        remove_child(ui, *description);
    description = &add_child(
        ui, std::make_unique<c_ui_element_capsule_tooltip>(mm_vec2{size.x / 2, 2 * ui_size::row - size.y}, mm_vec2(),
                                                           ui_color::dark_orange, e_ui_side::above));
    auto& label = description->set_content(
        ui, std::make_unique<c_ui_element_text>(mm_vec2(), mm_vec2{width, 0}, e_ui_anchor::top_left, "",
                                                ui_look::wrapped(e_ui_anchor::centre)));
    show_cut_text(ui, label, whole_name + text, max_lines);
    description->update_layout(ui);
    description->set_visible(ui, opacity);
}

// An empty path would name the whole user data folder.
void c_ui_element_file_thumbnail::delete_files(mm_file_system& files)
{
    if (!path.empty())
        files.delete_user_path(path, true);
    if (!picture_file.path.empty() && picture_file.root == mm_file_root::user)
        files.delete_user_path(picture_file.path, true);
    deleted = true;
}

// ---- The grid ----

static mm_string to_search_form(const mm_string& text)
{
    return text.to_lower().keep_chars("abcdefghijklmnopqrstuvwxyz0123456789 ");
}

// Searches the display name and, if the path has a folder, the file name without its extension.
static bool matches_search(const c_ui_element_file_thumbnail& thumbnail, std::string_view search)
{
    const auto is_in = [&](const mm_string& text) { return to_search_form(text).view().find(search) != search.npos; };
    const std::string_view path = thumbnail.path;
    const size_t separator = path.find_last_of("/\\");
    const std::string_view file_name = path.substr(separator + 1);
    return is_in(thumbnail.name) || (separator != path.npos && is_in(file_name.substr(0, file_name.find('.'))));
}

c_ui_element_file_grid::c_ui_element_file_grid(mm_vec2 position, e_ui_anchor anchor,
                                               const c_file_grid_settings& settings)
    : c_ui_element_composite_ext(
          position, {static_cast<float>(settings.columns) * settings.cell_size.x, settings.cell_size.y}, anchor),
      settings(settings)
{
    mm_assert(settings.columns > 0);
}

c_ui_element_point_button& c_ui_element_file_grid::add_grouping_button(mm_ui_draw_context& ui, const char* icon,
                                                                       e_text text_id, e_file_grouping chosen)
{
    constexpr uint32_t ignored_action = UINT32_MAX;
    auto& button = settings.tool_shelf->add_tool(
        ui, create_point_button_with_tooltip({icon, get_localized_text(text_id), e_ui_side::below, ignored_action}, ui,
                                             e_ui_anchor::left, {}));
    button.callback = [this, chosen](mm_ui_draw_context& context)
    {
        search_box->set_text(context, search_text = "");
        grouping = chosen;
        show_first(context);
    };
    return button;
}

void c_ui_element_file_grid::init(mm_ui_draw_context& ui)
{
    c_ui_element_tool_shelf& shelf = *settings.tool_shelf;
    group_none_button = &add_grouping_button(ui, "group_none", e_text::group_none, e_file_grouping::none);
    group_a_to_z_button = &add_grouping_button(ui, "group_atoz", e_text::group_a_to_z, e_file_grouping::a_to_z);
    group_a_to_z_button->icon->set_size(ui, group_a_to_z_button->size * 1.5f);
    group_a_to_z_button->icon->anchor = e_ui_anchor::centre;
    shelf.add_separator(ui, file_cell_margin);
    const mm_vec2 box_size = {size.x - 2 * file_cell_margin - shelf.size.x, ui_size::row};
    search_box =
        &shelf.add_tool(ui, std::make_unique<c_ui_element_editbox>(mm_vec2(), box_size, e_ui_anchor::left, "", 0u));
    search_box->content->selects_all_on_click = true;

    if (settings.new_action_id == 0)
        return;
    const mm_vec2 cell = settings.cell_size - mm_vec2{file_cell_margin, file_cell_margin} * 2;
    new_button = &add<c_ui_element_rectangle_button>(
        ui, {file_cell_margin, -file_cell_margin}, cell, e_ui_anchor::top_left, settings.new_action_id,
        c_button_colors{ui_color::dark, ui_color::blue, ui_color::dark_orange}, false);
    new_icon =
        &add<c_ui_element_icon>(ui, new_button->position - mm_vec2{0, (cell.y - cell.x) / 2}, cell.x,
                                e_ui_anchor::top_left, "new", ui_color::light, ui_color::none, e_circle_style::outline);
}

void c_ui_element_file_grid::place(c_ui_element_file_thumbnail& thumbnail, size_t index)
{
    const size_t cell = index + (new_button ? 1 : 0);
    const auto column = static_cast<float>(cell % settings.columns), row = static_cast<float>(cell / settings.columns);
    thumbnail.position = {column * settings.cell_size.x + file_cell_margin,
                          -row * settings.cell_size.y - file_cell_margin};
    size.y = (row + 1) * settings.cell_size.y;
}

c_ui_element_file_thumbnail& c_ui_element_file_grid::add_file(mm_ui_draw_context& ui, const mm_string& name,
                                                              int64_t time, const mm_string& path,
                                                              const mm_string& picture_path, mm_file_root picture_root)
{
    auto& thumbnail = add_child(ui, std::make_unique<c_ui_element_file_thumbnail>(
                                        settings.cell_size - mm_vec2{file_cell_margin, file_cell_margin} * 2, name,
                                        time, path, c_ui_image_file{settings.files, picture_root, picture_path},
                                        settings.open_action_id, settings.delete_action_id));
    place(thumbnail, thumbnails.size());
    thumbnails.push_back(&thumbnail);
    return thumbnail;
}

c_ui_element_file_thumbnail* c_ui_element_file_grid::find_thumbnail(const mm_string& path) const
{
    const auto found =
        std::ranges::find(thumbnails, path.to_lower(), [](const auto* each) { return each->path.to_lower(); });
    return found != thumbnails.end() ? *found : nullptr;
}

bool c_ui_element_file_grid::has_name(const mm_string& name) const
{
    return std::ranges::count(thumbnails, name.to_lower(), [](const auto* each) { return each->name.to_lower(); }) != 0;
}

void c_ui_element_file_grid::place_visible(mm_ui_draw_context& ui)
{
    size.y = settings.cell_size.y;
    for (size_t i = 0; i < thumbnails.size() && thumbnails[i]->is_visible; ++i)
        place(*thumbnails[i], i);
    if (settings.scroll_container)
        settings.scroll_container->layout_children(ui);
}

// The files that come with the game are as old as its installation, in any order.
static int64_t get_time_for_order(const c_ui_element_file_thumbnail& thumbnail)
{
    return thumbnail.get_picture_file().root == mm_file_root::rom ? 0 : thumbnail.get_time();
}

void c_ui_element_file_grid::refresh(mm_ui_draw_context& ui)
{
    if (last_clicked && last_clicked->deleted)
        last_clicked = nullptr;
    for (c_ui_element_file_thumbnail* const thumbnail : std::exchange(thumbnails, {}))
    {
        if (thumbnail->deleted)
        {
            remove_child(ui, *thumbnail);
            continue;
        }
        thumbnail->set_visible(ui, grouping != e_file_grouping::search || matches_search(*thumbnail, search_text) ? 255
                                                                                                                  : 0);
        thumbnails.push_back(thumbnail);
    }
    std::ranges::stable_sort(thumbnails,
                             [this](const c_ui_element_file_thumbnail* a, const c_ui_element_file_thumbnail* b)
                             {
                                 if (a->is_visible != b->is_visible)
                                     return a->is_visible;
                                 if (a->is_first != b->is_first)
                                     return a->is_first;
                                 const int64_t time_a = get_time_for_order(*a), time_b = get_time_for_order(*b);
                                 return grouping == e_file_grouping::a_to_z || time_a == time_b
                                            ? a->name.to_lower() < b->name.to_lower()
                                            : time_a > time_b;
                             });
    place_visible(ui);
}

void c_ui_element_file_grid::show_first(mm_ui_draw_context& ui)
{
    refresh(ui);
    if (settings.scroll_container)
        settings.scroll_container->scroll_to(0);
}

void c_ui_element_file_grid::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    if (const mm_string typed = to_search_form(search_box->get_text()); typed != search_text)
    {
        if (grouping != e_file_grouping::search)
            previous_grouping = grouping;
        search_text = typed;
        grouping = typed.empty() ? previous_grouping : e_file_grouping::search;
        show_first(ui);
    }
    if (settings.scroll_container)
        stream_pictures(ui);
}

// Drops the pictures that are far from the view. Loads one missing picture at a time, from the middle of the view
// outwards, since decoding takes milliseconds.
void c_ui_element_file_grid::stream_pictures(mm_ui_draw_context& ui)
{
    constexpr uint32_t updates_per_picture = 3;
    const c_ui_element_scroll_container& view = *settings.scroll_container;
    const float middle = view.get_scroll() + view.size.y / 2; // From the top of the scrolled content.
    const float reach = view.size.y / 2 + settings.cell_size.y;
    c_ui_element_file_thumbnail* next = nullptr;
    float next_distance = reach;
    for (c_ui_element_file_thumbnail* const thumbnail : thumbnails)
    {
        const float distance = std::abs(thumbnail->size.y / 2 - thumbnail->position.y - position.y - middle);
        const bool is_near = thumbnail->is_visible && distance < reach;
        if (!is_near)
            thumbnail->set_picture_shown(ui, false);
        thumbnail->awaiting_picture = is_near && !thumbnail->is_picture_shown();
        if (thumbnail->awaiting_picture && distance < next_distance)
        {
            next = thumbnail;
            next_distance = distance;
        }
    }
    if (picture_cooldown != 0)
        --picture_cooldown;
    if (!next || picture_cooldown != 0)
        return;
    next->set_picture_shown(ui, true);
    next->awaiting_picture = false;
    picture_cooldown = updates_per_picture;
}

void c_ui_element_file_grid::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    if (opacity != 0 && !is_visible)
        refresh(ui);
    for (c_ui_element_file_thumbnail* const thumbnail : thumbnails)
    {
        if (thumbnail->is_visible)
            thumbnail->set_visible(ui, opacity);
        if (opacity != 0)
            continue;
        thumbnail->set_picture_shown(ui, false);
        thumbnail->awaiting_picture = false;
    }
    set_all_visible(ui, opacity,
                    {new_button, new_icon, group_none_button, group_a_to_z_button, search_box, settings.tool_shelf});
    is_visible = opacity != 0;
}

void c_ui_element_file_grid::on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag)
{
    last_clicked = dynamic_cast<c_ui_element_file_thumbnail*>(&child);
}
