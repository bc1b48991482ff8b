// Every message, event and request on the wire.
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/session_events.h"
#include "network/events/tile_events.h"
#include "network/events/vehicle_events.h"
#include "network/events/wildlife_events.h"
#include "network/messages/messages.h"
#include "network/packet_logger.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"

#include <fstream>
#include <regex>
#include <set>

namespace
{

void serialize_list(c_event_list& list, mm_byte_stream& stream)
{
    serialize_event_list(list, stream);
}
void serialize_list(c_request_list& list, mm_byte_stream& stream)
{
    serialize_request_list(list, stream);
}
void serialize_list(c_network_message_list& list, mm_byte_stream& stream)
{
    serialize_message_list(list, stream);
}

template <class list_type> mm_buffer write(list_type& list)
{
    mm_buffer bytes;
    bytes.resize(1 << 16);
    mm_byte_stream stream(bytes, true);
    serialize_list(list, stream);
    EXPECT_FALSE(stream.has_failed());
    bytes.resize(stream.bytes_used());
    return bytes;
}

template <class list_type> void read(mm_buffer bytes, list_type& list)
{
    mm_byte_stream stream(bytes, false);
    serialize_list(list, stream);
}

template <class list_type> std::string write_hex(list_type& list)
{
    std::string text;
    for (const uint8_t byte : write(list))
    {
        constexpr const char* digits = "0123456789abcdef";
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

// ---- Gives every field of a record a value of its own ----

struct filler
{
    int next = 1;

    template <class number>
    requires std::is_arithmetic_v<number>
    void fill(number& value) { value = static_cast<number>(next++); }
    void fill(bool& value) { value = true; }
    void fill(mm_string& value) { value = mm_string("text ") + mm_string::from_int(next++, "%d"); }
    void fill(mm_buffer& value) { value.assign(&next, sizeof(next)), ++next; }
    void fill(mm_shared_buffer& value)
    {
        mm_buffer bytes;
        fill(bytes);
        value = std::move(bytes);
    }
    void fill(mm_vec2& value) { fill_all(value.x, value.y); }
    void fill(mm_vec2i& value) { fill_all(value.x, value.y); }
    void fill(mm_vec3& value) { fill_all(value.x, value.y, value.z); }
    void fill(mm_vec3i& value) { fill_all(value.x, value.y, value.z); }
    void fill(mm_vec3d& value) { fill_all(value.x, value.y, value.z); }
    void fill(mm_quat& value) { fill_all(value.x, value.y, value.z, value.w); }
    void fill(mm_color8& value) { fill_all(value.r, value.g, value.b, value.a); }
    void fill(mm_mat4d& value) // a half turn about the Y axis, which no rounding changes
    {
        value = {{{{-1, 0, 0}, 0}, {{0, 1, 0}, 0}, {{0, 0, -1}, 0}, {{}, 1}}};
        fill(mat4d_get_translation(value));
    }
    void fill(c_item_data& value)
    {
        value.item = static_cast<c_item_data::e_item>(next++);
        fill_all(value.oxygen, value.uses, value.is_active, value.color, value.vehicle_inventory_id,
                 value.is_surpressed);
    }
    void fill(c_character_input& value)
    {
        fill_all(value.buttons, value.buttons_extra, value.move, value.view, value.active);
        for (float& axis : value.axes)
            fill(axis);
    }
    void fill(c_component_address& value) { fill_all(value.vehicle_id, value.body_index, value.voxel); }
    void fill(c_island_position& value)
    {
        fill_all(value.tile_x, value.tile_z, value.map_x, value.map_z, value.sea_floor_height);
    }
    void fill(c_map_label& value) { fill_all(value.position, value.text, value.icon); }
    void fill(c_map_script_label& value) { fill_all(value.position, value.text, value.icon, value.label_id); }
    void fill(c_map_fuel_station& value) { fill_all(value.position, value.fluid_type, value.is_sell, value.price); }
    void fill(c_map_island& value)
    {
        fill_all(value.name, value.tile_x, value.tile_y, value.fast_travel_points, value.purchase_points,
                 value.is_purchased, value.purchase_cost, value.labels, value.fuel_stations);
    }
    void fill(c_granted_reward& value) { fill_all(value.name, value.amount, value.kind); }
    void fill(c_available_component& value) { fill_all(value.name, value.is_available); }
    void fill(c_spawn_vehicle_entry& value) { fill_all(value.component, value.count); }
    void fill(c_connected_player& value)
    {
        fill_all(value.peer_id, value.name, value.is_host, value.is_admin, value.is_authorized);
    }
    void fill(c_body_motion& value)
    {
        value.kind = static_cast<c_body_motion::e_kind>(1 + next % 2);
        fill_all(value.rotation, value.position);
    }
    void fill(c_event_list& list)
    {
        send_record<c_server_to_client_event_set_currency>(list, next, next + 1), next += 2;
    }
    void fill(c_request_list& list)
    {
        auto request = std::make_unique<c_client_to_server_request_teleport>();
        fill(request->position);
        list.push_back(std::move(request));
    }
    template <class element, size_t count> void fill(std::array<element, count>& values)
    {
        for (element& value : values)
            fill(value);
    }
    template <class element> void fill(mm_ring_queue<element>& queue)
    {
        for (int i = 0; i < 3; ++i)
            fill(queue.emplace_back());
    }

    template <class... field> void fill_all(field&... values) { (fill(values), ...); }
};

template <class value> bool is_same(const value& a, const value& b)
{
    return a == b;
}
// Lists of records hold pointers; their bytes are compared.
bool is_same(c_event_list& a, c_event_list& b)
{
    return write(a) == write(b);
}
bool is_same(c_request_list& a, c_request_list& b)
{
    return write(a) == write(b);
}

// Only these two are instantiated for each of the 291 classes, which keeps the file cheap to compile.
template <class family, class record> void fill_record(family& filled)
{
    std::apply([](auto&... field) { filler().fill_all(field...); }, dynamic_cast<record&>(filled).fields());
}

template <class family, class record> bool have_same_fields(family& a, family& b)
{
    auto left = dynamic_cast<record&>(a).fields(), right = dynamic_cast<record&>(b).fields();
    return [&]<size_t... i>(std::index_sequence<i...>)
    {
        return (is_same(std::get<i>(left), std::get<i>(right)) && ...);
    }
    (std::make_index_sequence<std::tuple_size_v<decltype(left)>>());
}

template <class family> struct round_trip_case
{
    uint32_t id;
    void (*fill)(family&);
    bool (*is_same)(family&, family&);
};

template <class family>
void expect_round_trips(std::unique_ptr<family> (*create)(uint32_t),
                        std::initializer_list<round_trip_case<family>> cases)
{
    for (const round_trip_case<family>& kind : cases)
    {
        SCOPED_TRACE(kind.id);
        record_list<family> sent, received;
        kind.fill(*sent.push_back(create(kind.id)));
        EXPECT_EQ(sent[0]->type_id, static_cast<int32_t>(kind.id));
        sent.push_back(create(kind.id)); // shifted if the first one is read too far or not far enough
        const mm_buffer bytes = write(sent);
        read(bytes, received);
        ASSERT_EQ(received.size(), 2u);
        EXPECT_TRUE(kind.is_same(*sent[0], *received[0]));
        EXPECT_EQ(write(received), bytes);
    }
}

} // namespace

TEST(protocol, every_kind_reads_back_as_it_was_sent)
{
#define CASE(family, id, type) {id, fill_record<family, type>, have_same_fields<family, type>},
#define MESSAGE(id, type) CASE(c_network_message, id, type)
#define EVENT(id, type) CASE(c_server_to_client_event, id, type)
#define REQUEST(id, type) CASE(c_client_to_server_request, id, type)
    expect_round_trips<c_network_message>(create_message, {NETWORK_MESSAGES(MESSAGE)});
    expect_round_trips<c_server_to_client_event>(create_event, {SERVER_TO_CLIENT_EVENTS(EVENT)});
    expect_round_trips<c_client_to_server_request>(create_request, {CLIENT_TO_SERVER_REQUESTS(REQUEST)});
}

TEST(protocol, every_kind_has_a_name_in_the_statistics)
{
    const auto logger = std::make_unique<c_network_packet_logger>();
    fill_network_type_names(*logger);
    EXPECT_EQ(logger->messages[0][14].name, "client_to_server_request_spawn_vehicle");
    EXPECT_EQ(logger->requests[0].name, "none");
    EXPECT_EQ(logger->requests[2].name, "end_chat_message");
    EXPECT_EQ(logger->requests[104].name, "spawn_drill_rod_storage");
    EXPECT_EQ(logger->events[169].name, "sync_tree_vel");
    EXPECT_EQ(logger->events[178].name, "start_rogue_mode");
}

TEST(protocol, the_document_says_who_may_send_each_request)
{
    std::set<int> listed;
    std::ifstream file("docs/requests.md");
    for (std::string line; std::getline(file, line);)
    {
        const std::regex ids("([0-9]+)( to ([0-9]+))?"); // as in "| 28, 40 to 42 | time, weather |"
        const std::string column = line.starts_with("| ") ? line.substr(2, line.find(" |", 2) - 2) : "";
        for (std::sregex_iterator match(column.begin(), column.end(), ids), end; match != end; ++match)
            for (int id = std::stoi((*match)[1]); id <= std::stoi((*match)[(*match)[3].matched ? 3 : 1]); ++id)
                listed.insert(id);
    }
#define EXPECT_LISTED(id, type) EXPECT_TRUE(listed.contains(id)) << "docs/requests.md lacks " << id << ", " << #type;
    CLIENT_TO_SERVER_REQUESTS(EXPECT_LISTED)
#undef EXPECT_LISTED
}

TEST(protocol, unknown_ids_create_no_record)
{
#define ID(id, type) id,
    constexpr uint32_t last_message = std::max({NETWORK_MESSAGES(ID) 0});
    constexpr uint32_t last_event = std::max({SERVER_TO_CLIENT_EVENTS(ID) 0});
    constexpr uint32_t last_request = std::max({CLIENT_TO_SERVER_REQUESTS(ID) 0});
#undef ID
    EXPECT_TRUE(create_message(last_message) && create_event(last_event) && create_request(last_request));
    EXPECT_FALSE(create_message(last_message + 1) || create_event(last_event + 1) || create_request(last_request + 1) ||
                 create_event(0));
}

// Sizes of entries with empty texts and lists, their type id included.
TEST(protocol, entries_have_their_sizes)
{
    const struct
    {
        int32_t event_id;
        uint32_t size;
    } events[] = {{1, 8},    {2, 39},   {3, 11},   {5, 34},   {7, 71},   {9, 4},    {11, 38},  {17, 29},  {18, 30},
                  {30, 52},  {32, 53},  {36, 35},  {41, 85},  {55, 84},  {57, 64},  {60, 26},  {62, 28},  {69, 8},
                  {74, 12},  {94, 10},  {99, 39},  {101, 48}, {103, 38}, {110, 45}, {127, 52}, {128, 72}, {131, 29},
                  {133, 37}, {136, 16}, {139, 38}, {152, 62}, {153, 66}, {156, 57}, {158, 52}, {163, 11}};
    for (const auto& [id, size] : events)
    {
        c_event_list sent, received;
        sent.push_back(create_event(id));
        EXPECT_EQ(write(sent).size, 4 + size) << get_event_name(id);
        read(write(sent), received);
        EXPECT_EQ(received[0]->wire_size, static_cast<int32_t>(size)) << get_event_name(id);
    }
    const std::pair<int32_t, uint32_t> requests[] = {{1, 73}, {10, 40}, {20, 4}, {70, 37}, {102, 54}, {76, 174}};
    for (const auto& [id, size] : requests)
    {
        c_request_list sent;
        sent.push_back(create_request(id));
        EXPECT_EQ(write(sent).size, 4 + size) << get_request_name(id);
    }
}

TEST(protocol, messages_are_laid_out_as_their_peers_expect)
{
    c_network_message_list list;
    EXPECT_EQ(write_hex(list), "00000000");
    queue_message_client_to_server_handshake(list, "me", "", 3);
    EXPECT_EQ(write_hex(list), "01000000"
                               "01000000"
                               "0200"
                               "6d65"
                               "0600"
                               "76312e382e38"
                               "0000"
                               "0000"
                               "03000000");
    list.clear();
    queue_message_client_to_server_set_loaded(list);
    list.push_back(create_message(5));
    EXPECT_EQ(write_hex(list), "020000000200000005000000");
    list.clear();
    auto& update = queue_message_server_to_client_update(list, 0x01020304, 16);
    send_record<c_server_to_client_event_chat_message>(update.events, "hi", "bob");
    send_record<c_server_to_client_event_clear_fow>(update.events);
    EXPECT_EQ(write_hex(list), "01000000"
                               "08000000"
                               "04030201"
                               "10000000"
                               "02000000"
                               "01000000"
                               "02006869"
                               "0300626f62"
                               "59000000");
    list.clear();
    list.push_back(create_message(14));
    EXPECT_EQ(write_hex(list), "01000000"
                               "0e000000" +
                                   std::string(48, '0') +
                                   "0000000000000000000000000000803f" // the identity
                                   "00000000"
                                   "0000" +
                                   std::string(48, '0') +
                                   "0000"
                                   "0000"
                                   "05004572726f72" +
                                   std::string(32, '0'));
}

TEST(protocol, events_are_laid_out_as_their_peers_expect)
{
    c_event_list list;
    send_record<c_server_to_client_event_attach_character_to_seat>(list, 7, 2,
                                                                   {3, -1, {4, 5, 6}}); // the character before the peer
    send_record<c_server_to_client_event_set_inventory_item>(
        list, 1, 2, {static_cast<c_item_data::e_item>(22), 1.0f, 9, true, {1, 2, 3, 4}, 5, true}, true);
    send_record<c_server_to_client_event_spawn_rogue_wave>(list, {1, 2}, 3, 4, 5, 6, 7, 1);
    EXPECT_EQ(write_hex(list), "03000000"
                               "12000000"
                               "07000000"
                               "0200"
                               "03000000"
                               "ffffffff"
                               "040000000500000006000000"
                               "24000000"
                               "01000000"
                               "02000000"
                               "160000000000803f0900000001010203040500000001"
                               "01"
                               "6b000000"
                               "0000803f00000040"
                               "03000000"
                               "04000000"
                               "0000a0400000c040"
                               "07000000"
                               "01000000");
}

TEST(protocol, requests_are_laid_out_as_their_peers_expect)
{
    c_request_queue queue;
    send_record<c_client_to_server_request_repair_vehicle>(queue, {3, -1, {4, 5, 6}}, {0, 0, 1}, 2);
    send_record<c_client_to_server_request_attach_to_handle>(queue, {3, 0, {}}, false, false,
                                                             true); // the right hand releases the handle
    c_request_list list;
    std::unique_ptr<c_client_to_server_request> request;
    while (queue.pop(request))
        list.push_back(std::move(request));
    auto input = std::make_unique<c_client_to_server_request_set_input>();
    input->input.buttons = 1;
    input->input.buttons_extra = 2;
    input->input.move = {1, 2};
    input->input.view = {5, 6};
    input->input.active = true;
    input->input.axes[7] = 1;
    list.push_back(std::move(input));
    EXPECT_EQ(write_hex(list), "03000000"
                               "09000000"
                               "03000000ffffffff040000000500000006000000"
                               "00000000000000000000000000000000000000000000f03f"
                               "02000000"
                               "10000000"
                               "0300000000000000000000000000000000000000"
                               "000001"
                               "01000000"
                               "01000000000000000200000000000000"
                               "0000803f000000400000a0400000c040"
                               "01" +
                                   std::string(56, '0') +
                                   "0000803f"
                                   "00000000");
}

TEST(protocol, bodies_of_a_vehicle_travel_in_the_form_of_their_kind)
{
    c_event_list list, received;
    auto event = std::make_unique<c_server_to_client_event_set_vehicle_body_motion_state>();
    event->entries.emplace_back();
    event->entries.push_back({c_body_motion::relative, {}, {1, 2, 3}});
    event->entries.push_back({c_body_motion::absolute, {}, {4, 5, 1e9 + 0.5}});
    list.push_back(std::move(event));
    const mm_buffer bytes = write(list);
    EXPECT_EQ(bytes.size, 4 + 4 + 4 + 4 + 2 + 1 + 29 + 41);
    read(bytes, received);
    const auto& copy = static_cast<const c_server_to_client_event_set_vehicle_body_motion_state&>(*received[0]);
    EXPECT_EQ(copy.entries[1].position, mm_vec3d(1, 2, 3));
    EXPECT_EQ(copy.entries[2].position, mm_vec3d(4, 5, 1e9 + 0.5));
}

// The last of the general settings is sent before the name plates by players, and after them by the server.
TEST(protocol, creative_menu_settings_have_an_order_of_their_own_in_each_direction)
{
    c_creative_menu_settings settings;
    settings.show_name_plates = true;
    settings.third_person = true;
    c_event_list events;
    c_server_to_client_event_sync_creative_menu_settings event;
    event.settings = settings;
    send_record<c_server_to_client_event_sync_creative_menu_settings>(events, std::move(event));
    c_request_queue queue;
    c_client_to_server_request_sync_creative_menu_settings sent;
    sent.settings = settings;
    send_record<c_client_to_server_request_sync_creative_menu_settings>(queue, std::move(sent));
    std::unique_ptr<c_client_to_server_request> request;
    ASSERT_TRUE(queue.pop(request));
    c_request_list requests;
    requests.push_back(std::move(request));
    const auto set_positions = [](const mm_buffer& bytes)
    {
        std::vector<uint32_t> positions;
        for (uint32_t i = 8; i < bytes.size; ++i)
        {
            if (bytes.data[i])
                positions.push_back(i - 7);
        }
        return positions;
    };
    EXPECT_EQ(set_positions(write(events)), (std::vector<uint32_t>{18, 24}));
    EXPECT_EQ(set_positions(write(requests)), (std::vector<uint32_t>{18, 20}));
}

TEST(protocol, sanitizes_received_numbers)
{
    const double infinity = std::numeric_limits<double>::infinity();
    const float not_a_number = std::numeric_limits<float>::quiet_NaN();

    auto grenade = std::make_unique<c_client_to_server_request_spawn_grenade>();
    grenade->position = {1, infinity, 3};
    grenade->velocity = {not_a_number, 5, 6};
    auto stretched = std::make_unique<c_client_to_server_request_spawn_creature>();
    mat4d_set_scale(stretched->transform, 1, 1, 1.5);
    mat4d_get_translation(stretched->transform) = {7, 8, 9};
    auto turned = std::make_unique<c_client_to_server_request_spawn_creature>();
    mat4d_set_rotation_euler(turned->transform, 1, 2, 3);
    const mm_mat4d rotation = turned->transform;

    auto input = std::make_unique<c_client_to_server_request_set_input>();
    input->input.axes[7] = not_a_number;
    auto nowhere = std::make_unique<c_client_to_server_request_spawn_creature>();
    mat4d_get_translation(nowhere->transform).y = infinity;
    auto item = std::make_unique<c_client_to_server_request_sync_item_slot>();
    item->item.oxygen = not_a_number;

    c_request_list sent, received;
    sent.push_back(std::move(grenade));
    sent.push_back(std::move(stretched));
    sent.push_back(std::move(input));
    sent.push_back(std::move(nowhere));
    sent.push_back(std::move(turned));
    sent.push_back(std::move(item));
    read(write(sent), received);
    ASSERT_EQ(received.size(), 2u);
    mm_mat4d upright;
    mat4d_get_translation(upright) = {7, 8, 9};
    EXPECT_EQ(static_cast<const c_client_to_server_request_spawn_creature&>(*received[0]).transform, upright);
    EXPECT_EQ(static_cast<const c_client_to_server_request_spawn_creature&>(*received[1]).transform, rotation);

    // An invalid request is dropped from its message; an invalid spawn message is dropped entirely.
    c_network_message_list messages, heard;
    mm_mat4d far;
    mat4d_get_translation(far).x = infinity;
    for (const mm_mat4d& place : {far, upright})
        queue_message_client_to_server_request_spawn_vehicle(messages, place, "", {}, {}, {}, 0, "");
    queue_message_client_to_server_request(messages, 0).requests = std::move(sent);
    read(write(messages), heard);
    ASSERT_EQ(heard.size(), 2u);
    EXPECT_EQ(static_cast<const c_network_message_client_to_server_request&>(*heard[1]).requests.size(), 2u);
}
