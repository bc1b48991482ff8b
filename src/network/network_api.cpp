#include "network/network_api.h"

#include "foundation/assert.h"
#include "foundation/clock.h"
#include "foundation/threads/world_access.h"
#include "network/account_budget.h"
#include "network/packet_logger.h"
#include "network/stranger_log.h"
#include "network/transport/network_object_client.h"
#include "network/transport/network_object_host.h"
#include "network/transport/packet_carrier.h"
#include "platform/p2p/p2p_service.h"

mm_network_api::mm_network_api(mm_p2p_service& used)
    : mm_thread_object("network"),
      packet_logger(std::make_unique<c_network_packet_logger>()),
      service(used),
      carrier(std::make_unique<mm_p2p_packet_carrier>(used)),
      stranger_log(std::make_unique<c_stranger_log>())
{
    fill_network_type_names(*packet_logger);
    start();
}

mm_network_api::~mm_network_api()
{
    stop();
}

mm_shared_ptr<mm_network_object_host> mm_network_api::create_host()
{
    mm_shared_ptr<mm_network_object_host> host(new mm_network_object_host(*carrier));
    host->listen_for_sessions(service);
    host->post_start();
    host_handles.push_back({host});
    const std::lock_guard guard(lock);
    hosts.push_back(host.get());
    return host;
}

mm_shared_ptr<mm_network_object_client> mm_network_api::create_client(uint64_t server)
{
    connected_server = server;
    mm_shared_ptr<mm_network_object_client> client(new mm_network_object_client(*carrier));
    client->post_connect(server);
    client_handles.push_back({client});
    const std::lock_guard guard(lock);
    clients.push_back(client.get());
    return client;
}

void mm_network_api::close_unreferenced_connections()
{
    mm_assert(!is_current_thread()); // the handles' reference counts belong to the logic thread
    close_unreferenced(host_handles, hosts, [](mm_network_object_host& host) { host.post_shutdown(); });
    close_unreferenced(client_handles, clients, [](mm_network_object_client& client) { client.post_disconnect(); });
}

void mm_network_api::finish_connections()
{
    constexpr uint32_t patience_ms = 2 * mm_network_object_host::shutdown_timeout_ms;
    const uint32_t start = get_time_milliseconds();
    for (close_unreferenced_connections(); !host_handles.empty() || !client_handles.empty();
         close_unreferenced_connections())
    {
        if (get_time_milliseconds() - start > patience_ms)
            return;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

template <class object, class function>
void mm_network_api::close_unreferenced(mm_ring_queue<owned_object<object>>& handles, mm_ring_queue<object*>& ticked,
                                        function request_close)
{
    for (uint32_t i = 0; i < handles.size();)
    {
        owned_object<object>& owned = handles[i];
        if (owned.handle.owner_count() == 1 && owned.close_requested && owned.handle->is_closed())
        {
            {
                const std::lock_guard guard(lock);
                ticked.remove_value(owned.handle.get());
            }
            handles.remove_at(i);
            continue;
        }
        if (owned.handle.owner_count() == 1 && !owned.close_requested)
        {
            owned.close_requested = true;
            request_close(*owned.handle);
        }
        ++i;
    }
}

void mm_network_api::tick()
{
    mm_assert(is_current_thread());
    const uint32_t ticked = tick_all(hosts) + tick_all(clients);
    if (ticked)
        service.wait_for_packets(10); // the resolution of the link timers
    else
        std::this_thread::sleep_for(std::chrono::milliseconds(10)); // no host or client would read packets
}

template <class object> uint32_t mm_network_api::tick_all(mm_ring_queue<object*>& objects)
{
    for (uint32_t i = 0;;)
    {
        const std::lock_guard guard(lock); // locked per object, to keep the logic thread's wait short
        if (i >= objects.size())
            return i;
        if (objects[i]->tick(get_time_milliseconds()))
            ++i;
        else
            objects.remove_at(i);
    }
}

void mm_network_api::on_end()
{
    const std::lock_guard guard(lock);
    for (mm_network_object_host* host : hosts)
        host->close(0);
    for (mm_network_object_client* client : clients)
        client->disconnect(e_disconnect_reason::requested);
    hosts.clear();
    clients.clear();
}

void mm_network_api::broadcast(const c_server_to_client_event& event, event_copier copy, bool includes_loopback,
                               const mm_network_peer* excluded, const mm_vec3d* perceived_at)
{
    constexpr double farthest_perception = 500; // meters
    mm_assert(may_use_world());
    for (const std::unique_ptr<mm_network_peer>& peer : peers)
    {
        if (peer.get() == excluded || (peer->is_loopback && !includes_loopback) ||
            (perceived_at && !peer->is_loopback &&
             !(vec3d_distance(peer->sync_position, *perceived_at) < farthest_perception)))
            continue;
        if (c_event_list* const events = peer->get_events())
            events->push_back(copy(event));
        else if (peer->is_loopback)
            peer->waiting_events.push_back(copy(event));
    }
}
