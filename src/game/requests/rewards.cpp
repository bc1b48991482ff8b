#include "game/requests/rewards.h"

#include "foundation/math/random.h"
#include "game/events/event_handlers.h"
#include "game/requests/request_handlers.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "vehicle/framework/definition/definition_library.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static void add_reward_amount(int32_t& total, int32_t amount)
{
    total = static_cast<int32_t>(std::clamp<int64_t>(int64_t(total) + amount, INT32_MIN, INT32_MAX));
}

void add_random_loot_reward(mm_ring_queue<c_granted_reward>& rewards)
{
    const auto add = [&](e_reward_kind kind, int32_t amount)
    {
        for (c_granted_reward& reward : rewards)
            if (reward.kind == kind)
                return add_reward_amount(reward.amount, amount);
        rewards.push_back({.amount = amount, .kind = kind});
    };
    constexpr int32_t share = 250;
    int32_t budget = (mm_rand() % 5 + 4) * share; // far less than a rescue earns
    if (!get_game_mode_settings().unlock_all_components)
    {
        const int32_t shares = mm_rand() % 3 + 2;
        add(reward_research_points, 3 * shares);
        budget -= share * shares;
    }
    if (budget > 0)
        add(reward_currency, budget);
}

static void add_reward_component(c_game_data& game_data, const mm_string& name)
{
    constexpr int32_t duplicate_value = 1000;
    if (game_data.is_component_unlocked(name))
        add_reward_amount(game_data.currency, duplicate_value);
    else
        game_data.add_unlocked_component(name);
}

void apply_reward(c_game_data& game_data, const c_granted_reward& reward,
                  c_vehicle_component_definition_library& definitions)
{
    if (reward.kind == reward_component && definitions.find_definition(reward.name))
        add_reward_component(game_data, reward.name);
    else if (reward.kind == reward_currency)
        add_reward_amount(game_data.currency, reward.amount);
    else if (reward.kind == reward_research_points)
        add_reward_amount(game_data.research_points, reward.amount);
    definitions.update_unlock_states(game_data);
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_collect_loot& request)
{
    c_scene& scene = session.scene;
    c_pseudo_object* const loot = scene.dynamics->find_object(request.loot_id);
    if (!loot || loot->type != e_dynamic_object_type::loot || loot->is_marked_for_removal())
        return;
    loot->mark_for_removal();
    scene.range_table->request_purge();
    ++scene.game_data->total_loot_found;
    c_server_to_client_event_give_rewards event;
    event.notify = true;
    add_random_loot_reward(event.rewards);
    session.network.send_to_all<c_server_to_client_event_give_rewards>(event);
}

void apply_event(const c_session& session, c_server_to_client_event_give_rewards& event)
{
    c_event_logic_to_game_add_reward_notification notification;
    for (const c_granted_reward& reward : event.rewards)
    {
        apply_reward(*session.scene.game_data, reward, *session.scene.tech_tree);
        notification.rewards.push_back({reward.kind, reward.name, reward.amount});
    }
    if (event.notify)
        post_event(session.logic_to_game, std::move(notification));
}
