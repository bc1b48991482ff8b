// The process's hosts and client connections, and the thread that works on them.
#pragma once

#include "foundation/shared_ptr.h"
#include "foundation/thread.h"
#include "network/transport/network_object_client.h"
#include "network/transport/network_object_host.h"
#include "network/transport/packet_carrier.h"

// All operations belong to one thread, as do the handles that they return.
class mm_network_api : public mm_thread_object
{
public:
    explicit mm_network_api(mm_p2p_service& service = get_p2p_service());
    ~mm_network_api();

    mm_shared_ptr<mm_network_object_host> create_host();
    mm_shared_ptr<mm_network_object_client> create_client(uint64_t server);

    // Ends what nobody else holds any more. Call it now and then: the end takes several turns.
    void close_unreferenced_connections();

private:
    template <class object> struct owned_object
    {
        mm_shared_ptr<object> handle;
        bool close_requested = false;
    };

    void tick() override;
    void on_end() override;
    template <class object> void tick_all(mm_ring_queue<object*>& objects);
    template <class object, class function>
    void close_unreferenced(mm_ring_queue<owned_object<object>>& handles, mm_ring_queue<object*>& ticked,
                            function request_close);

    mm_p2p_service& service;
    mm_p2p_packet_carrier carrier;

    std::mutex lock; // guards both queues, and all that the network thread does with their elements
    mm_ring_queue<mm_network_object_host*> hosts;
    mm_ring_queue<mm_network_object_client*> clients;

    mm_ring_queue<owned_object<mm_network_object_host>> host_handles;
    mm_ring_queue<owned_object<mm_network_object_client>> client_handles;
};
