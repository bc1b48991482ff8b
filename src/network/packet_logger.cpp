#include "network/packet_logger.h"

#include "network/events/event.h"
#include "network/messages/message.h"
#include "network/requests/request.h"

// The logger's names for a few kinds differ from the protocol's.
struct c_logger_name
{
    uint32_t type_id;
    const char* name;
};

static constexpr c_logger_name request_names[] = {{2, "end_chat_message"}, {88, "extinguish_body_fire"}};

static constexpr c_logger_name event_names[] = {
    {83, "teleport_object"},        {121, "give_reward"},           {131, "update_magall_connect_state"},
    {139, "update_tutorial_popup"}, {140, "remove_tutorial_popup"}, {141, "create_tutorial_popup"},
    {148, "extinguish_body_fire"},  {165, "set_workbench_inv"},     {168, "sync_deposit"},
    {169, "sync_tree_vel"}};

template <uint32_t count>
static void fill_names(network_statistics_row (&rows)[count], const char* (*get_name)(uint32_t))
{
    for (uint32_t i = 0; i < count; ++i)
        rows[i].name = get_name(i);
}

void fill_network_type_names(c_network_packet_logger& logger)
{
    for (auto& table : logger.messages)
        fill_names(table, get_message_name);
    fill_names(logger.requests, get_request_name);
    fill_names(logger.events, get_event_name);
    for (const c_logger_name& row : request_names)
        logger.requests[row.type_id].name = row.name;
    for (const c_logger_name& row : event_names)
        logger.events[row.type_id].name = row.name;
}
