#include "game_states/hud/ui_element_notification_system.h"

#include "game_states/hud/hud_style.h"
#include "platform/text/capitals.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/notification_kind.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

static constexpr float card_width = 0.7f, card_margin = 0.0425f, card_gap = 0.05f;
static constexpr float max_stack_height = 1.25f; // up to the clock
static constexpr uint32_t card_slide_updates = 15, card_leaving_age = 485, card_burst_updates = 60;
static constexpr uint32_t min_paced_updates = 15; // between notifications that follow each other, as in a countdown

c_card_style get_card_style(int32_t kind)
{
    static constexpr c_card_style styles[] = {{ui_color::orange, "missions"},
                                              {hud_color::yellow, "missions"},
                                              {ui_color::error, "missions", e_ui_anchor::top},
                                              {ui_color::error, "missions", e_ui_anchor::top},
                                              {hud_color::green, "missions", e_ui_anchor::top},
                                              {hud_color::green, "network"},
                                              {ui_color::error, "network"},
                                              {ui_color::orange, "network"},
                                              {ui_color::orange, "messages"},
                                              {hud_color::green, "star"},
                                              {ui_color::error, "network"},
                                              {hud_color::pink, "research"}};
    static_assert(std::size(styles) == notification_kind_count, "one style per kind");
    return static_cast<uint32_t>(kind) < std::size(styles) ? styles[kind] : c_card_style();
}

c_notification_row make_reward_row(int32_t kind, int32_t amount, const c_vehicle_component_definition* component)
{
    if (kind == 0)
        return {"blueprint",
                component ? to_capitals(component->get_display_name()) : get_localized_text(e_text::unknown_component),
                get_localized_text(e_text::blueprint),
                ui_color::orange,
                ui_color::orange,
                component};
    if (kind == 2)
        return {"research", mm_string::from_int(amount, "%u"), "RESEARCH POINTS", hud_color::pink, hud_color::pink};
    return {kind == 1 ? "money" : "", mm_string::from_int(amount, "$%u"), "CASH", hud_color::green, hud_color::green};
}

c_ui_element_notification::c_ui_element_notification(const mm_string& title, const mm_string& body, int32_t kind,
                                                     std::vector<c_notification_row> rows, uint32_t count)
    : c_ui_element_composite_ext({card_width, 0}, {card_width, 0}, e_ui_anchor::bottom_left),
      count(count),
      title(title),
      body(body),
      kind(kind),
      rows(std::move(rows))
{
}

void c_ui_element_notification::init(mm_ui_draw_context& ui)
{
    using enum e_ui_anchor;
    const c_card_style style = get_card_style(kind);
    const mm_string heading_text =
        to_capitals(title) + (count > 1 ? mm_string::from_int(static_cast<int32_t>(count), " (%d)") : mm_string());
    const float width = size.x - 2 * card_margin;
    auto& background = add<c_ui_element_rounded_rectangle>(ui, {}, size, top_left, ui_color::backdrop);
    const auto& heading = add<c_ui_element_text>(ui, {card_margin, -card_margin}, {width - ui_size::row, ui_size::row},
                                                 top_left, heading_text, ui_look::wrapped(top_left, style.color));
    add<c_ui_element_icon>(ui, {-card_margin, -card_margin}, ui_size::row, top_right, style.icon, style.color,
                           style.color, e_circle_style::outline);
    float y = -card_margin - std::max(heading.size.y, ui_size::row) - 2 * ui_size::gap;
    add<c_ui_element_rectangle>(ui, {card_margin, y + ui_size::gap}, {width, ui_size::line}, top_left, ui_color::dark);
    const c_ui_text_look look = {ui_color::light, 0.00045f, 0.72f, style.alignment, true};
    y -= add<c_ui_element_text>(ui, {card_margin, y}, {width, ui_size::button}, top_left, body, look).size.y;
    for (const c_notification_row& row : rows)
        y -= add_row(ui, row, y) + ui_size::gap;
    size.y = card_margin - y + (rows.empty() ? ui_size::gap : 0);
    background.set_size(ui, size);
    set_visible(ui, 0);
}

float c_ui_element_notification::add_row(mm_ui_draw_context& ui, const c_notification_row& row, float y)
{
    using enum e_ui_anchor;
    constexpr float side = ui_size::button, text_x = card_margin + side + ui_size::gap;
    auto& icon = add<c_ui_element_icon>(ui, {card_margin, y}, side, top_left, row.icon, row.icon_color, ui_color::grey,
                                        e_circle_style::filled);
    if (row.component)
        missing_pictures.push_back({row.component, &icon});
    const mm_vec2 box = {size.x - card_margin - text_x, side};
    c_ui_text_look label_look = ui_look::small(left, row.label_color);
    label_look.fits_height = true;
    auto& value = add<c_ui_element_text>(ui, {text_x, y}, box, top_left, row.value, ui_look::wrapped(left));
    auto& label = add<c_ui_element_text>(ui, {text_x, y}, box, top_left, row.label, label_look);
    const float height = std::max(side, value.size.y + label.size.y);
    value.position.y -= (height - value.size.y - label.size.y) / 2;
    label.position.y = value.position.y - value.size.y;
    return height;
}

// A picture may take several updates to be drawn.
void c_ui_element_notification::add_pictures(mm_ui_draw_context& ui, const c_component_picture_finder& find)
{
    std::erase_if(missing_pictures,
                  [&](const missing_picture& missing)
                  {
                      const mm_resource_texture* const texture = find(*missing.component);
                      if (!texture)
                          return false;
                      auto picture = std::make_unique<c_ui_element_image>(missing.icon->position, missing.icon->size,
                                                                          e_ui_anchor::top_left, ui_color::pure_white);
                      picture->external_texture = texture;
                      add_child(ui, std::move(picture));
                      missing.icon->set_colors(ui_color::none, ui_color::grey); // Only its disc stays.
                      return true;
                  });
}

void c_ui_element_notification::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_children_visible(ui, opacity);
    is_visible = opacity != 0;
}

static bool is_problem(int32_t kind)
{
    return kind == notification_warning || kind == notification_failure;
}

// Problems and lists of rewards stay for their whole time.
uint32_t c_ui_element_notification::get_reading_time() const
{
    constexpr uint32_t first_updates = 120, updates_per_letter = 4;
    if (is_problem(kind) || !rows.empty())
        return card_leaving_age;
    return std::min(first_updates + updates_per_letter * (title.length() + body.length()), card_leaving_age);
}

// Rewards and missions stay apart: two equal ones are twice the money.
bool c_ui_element_notification::is_repeated_by(const mm_string& new_title, const mm_string& new_body,
                                               int32_t new_kind) const
{
    return is_problem(kind) && kind == new_kind && title == new_title && body == new_body && age <= card_leaving_age;
}

void c_ui_element_notification_system::post_notification(mm_ui_draw_context& ui, const mm_string& title,
                                                         const mm_string& text, int32_t kind,
                                                         std::vector<c_notification_row> rows)
{
    uint32_t count = 1, age = 0;
    const auto repeated = std::ranges::find_if(cards, [&](const c_ui_element_notification* card)
                                               { return card->is_repeated_by(title, text, kind); });
    if (repeated != cards.end())
    {
        count += (*repeated)->count;
        age = std::min((*repeated)->age, card_slide_updates); // it doesn't slide in again
        remove_card(ui, repeated);
    }
    if (cards.size() == max_cards)
        remove_card(ui, std::ranges::min_element(cards, {},
                                                 [](const c_ui_element_notification* card)
                                                 { return std::pair(card->age != 0, card->arrival); }));
    c_ui_element_notification& card =
        add_child(ui, std::make_unique<c_ui_element_notification>(title, text, kind, std::move(rows), count));
    card.age = age;
    card.arrival = update_count;
    card.is_paced = std::ranges::all_of(cards, [&](const c_ui_element_notification* other)
                                        { return update_count - other->arrival >= min_paced_updates; });
    const auto get_stack_height = [&]
    {
        float height = 0;
        for (const c_ui_element_notification* other : cards)
            height += other->size.y + card_gap;
        return height;
    };
    const auto has_space = [&] { return get_stack_height() + card.size.y <= max_stack_height; };
    auto place = cards.end();
    if (is_problem(kind) && !has_space())
    {
        while (!cards.empty() && cards.front()->age > card_leaving_age)
            remove_card(ui, cards.begin());
        // Problems that arrive together keep their order.
        const auto is_older = [&](const c_ui_element_notification* other)
        { return update_count - other->arrival > card_burst_updates; };
        place = has_space() ? cards.end() : std::ranges::find_if(cards, is_older);
    }
    card.position.y = place == cards.end() ? get_stack_height() : (*place)->position.y;
    cards.insert(place, &card);
    if (on_posted)
        on_posted(kind);
}

void c_ui_element_notification_system::post_reward_list(mm_ui_draw_context& ui, std::vector<c_notification_row> rewards)
{
    post_notification(ui, get_localized_text(e_text::reward_received), "", notification_reward, std::move(rewards));
}

void c_ui_element_notification_system::post_research_complete(mm_ui_draw_context& ui, const c_research_node* node)
{
    std::vector<c_notification_row> rows;
    if (node && node->type == e_research_node_type::technology)
        rows.push_back(
            {node->icon, node->name, get_localized_text(e_text::research_title), ui_color::light, hud_color::pink});
    else if (node)
        rows.push_back({"blueprint", node->name, get_localized_text(e_text::blueprint), ui_color::orange,
                        ui_color::orange, node->definition});
    post_notification(ui, get_localized_text(e_text::research_complete), "", notification_research, std::move(rows));
}

void c_ui_element_notification_system::remove_card(mm_ui_draw_context& ui,
                                                   std::vector<c_ui_element_notification*>::iterator card)
{
    remove_child(ui, **card);
    cards.erase(card);
}

std::optional<mm_ui_region> c_ui_element_notification_system::get_covered_area(mm_vec2 screen_size) const
{
    std::optional<mm_ui_region> area;
    for (const c_ui_element_notification* card : cards)
    {
        if (!card->is_visible)
            continue;
        const mm_vec2 low = card->get_absolute_position() - screen_size * 0.5f, high = low + card->size;
        if (!area)
            area = {low, high};
        area->min = {std::min(area->min.x, low.x), std::min(area->min.y, low.y)};
        area->max = {std::max(area->max.x, high.x), std::max(area->max.y, high.y)};
    }
    return area;
}

void c_ui_element_notification_system::update(mm_ui_draw_context& ui)
{
    ++update_count;
    const auto is_done = [](const c_ui_element_notification* card)
    { return card->age > card_leaving_age + card_slide_updates; };
    if (const auto done = std::ranges::find_if(cards, is_done); done != cards.end())
        remove_card(ui, done);
    float slot_y = 0;
    bool is_waited_for = false; // by a notification that has no space and didn't come in a burst
    for (c_ui_element_notification* card : cards)
    {
        ease_towards(card->position.y, slot_y);
        is_waited_for |= card->is_paced && card->age == 0 && slot_y + card->size.y > max_stack_height;
        slot_y += card->size.y + card_gap;
        if (find_picture)
            card->add_pictures(ui, find_picture);
        if (card != cards.front() && card->position.y + card->size.y > max_stack_height)
        {
            card->set_visible(ui, 0); // It waits until there is space, unless its time is up.
            if (card->age > card_leaving_age)
                card->age = card_leaving_age + card_slide_updates + 1;
            continue;
        }
        const bool is_leaving = card->age > card_leaving_age;
        if (is_leaving && (card != cards.front() || card->position.y >= 0.01f))
            continue;
        const uint32_t steps = ++card->age - (is_leaving ? card_leaving_age : 0);
        const float progress = std::min(static_cast<float>(steps) / card_slide_updates, 1.0f);
        const float shown = is_leaving ? 1 - progress : progress;
        card->position.x = (1 - shown) * card_width;
        card->set_visible(ui, static_cast<uint8_t>(shown * 255));
    }
    if (is_waited_for && cards.front()->age >= cards.front()->get_reading_time())
        cards.front()->age = std::max(cards.front()->age, card_leaving_age + 1);
    c_ui_element_composite_ext::update(ui);
}
