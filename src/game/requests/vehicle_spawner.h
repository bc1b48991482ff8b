// Buys the vehicles that players send. Logic thread only.
//
// A spawn takes three steps, so that no tick waits for it: "vehicle_save" parses the text, the streaming thread writes
// the file, and then the logic thread charges the price and adds the record. Each player's spawns run one at a time.
#pragma once

#include <deque>
#include <map>
#include <memory>

class c_scene;
class mm_file_system;
class mm_network_api;
struct c_network_message_client_to_server_request_spawn_vehicle;
struct mm_network_peer;

class c_vehicle_spawner
{
public:
    static constexpr uint32_t max_waiting_spawns = 4; // per account
    static constexpr uint32_t max_body_count = 1024;  // per vehicle
    // The parser needs about 100 bytes for each element and 60 for each attribute.
    static constexpr uint32_t max_xml_elements = 1000000;
    static constexpr uint32_t max_xml_attributes = 3000000;

    explicit c_vehicle_spawner(c_scene& scene) : scene(scene) {}

    void request(mm_file_system& files, mm_network_api& network, const mm_network_peer& sender,
                 c_network_message_client_to_server_request_spawn_vehicle&& message);

private:
    struct order;
    using order_ptr = std::shared_ptr<order>;

    void start_reading(const order_ptr& spawn);
    void start_writing(const order_ptr& spawn);
    void complete(const order_ptr& spawn);
    const char* find_objection(const order& spawn) const;
    void end(const order& spawn, const char* refusal);

    c_scene& scene;
    std::map<uint64_t, std::deque<order_ptr>> orders; // by account; the first one is in progress
};

void report_refused_vehicle(const mm_network_peer& sender, const char* reason); // logs only; the player gets no reply
