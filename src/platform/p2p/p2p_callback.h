// A subscription to the P2P service's events. Headers include this instead of the service's header.
#pragma once

#include <cstdint>

class mm_p2p_service;
struct mm_p2p_event;
enum class e_p2p_event : uint32_t;

// Returns the process-wide service. It is never destroyed, since threads may use it during exit.
mm_p2p_service& get_p2p_service();

// Calls a member function for every event of one kind, until it is closed or destroyed.
class mm_p2p_callback
{
public:
    mm_p2p_callback() = default;
    ~mm_p2p_callback() { close(); }
    mm_p2p_callback(const mm_p2p_callback&) = delete;
    mm_p2p_callback& operator=(const mm_p2p_callback&) = delete;

    // Registers the callback: `callback.open<&c_example::on_event>(service, id, *this)`. Call it before the service
    // starts, because events without a callback are dropped. The function must not take a lock that is held while
    // closing a callback.
    template <auto function, class owner> void open(mm_p2p_service& from, e_p2p_event event_id, owner& object)
    {
        close();
        id = event_id;
        target = &object;
        call = [](void* called, const mm_p2p_event& event) { (static_cast<owner*>(called)->*function)(event); };
        register_with(from);
    }

    // Unregisters the callback and waits for a running call, unless it is called from that call.
    void close();

private:
    friend class mm_p2p_service;

    void register_with(mm_p2p_service& from);

    mm_p2p_service* service = nullptr; // while open
    e_p2p_event id = {};
    void* target = nullptr;
    void (*call)(void*, const mm_p2p_event&) = nullptr;
};
