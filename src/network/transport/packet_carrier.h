// The datagram interface below hosts and clients. Packets may be lost, duplicated or reordered, but their sender is
// authenticated.
#pragma once

#include <cstdint>
#include <span>

class mm_p2p_service;

class mm_packet_carrier
{
public:
    virtual void send(uint64_t account, std::span<const uint8_t> packet, uint16_t channel) = 0;
    // The size of the next packet, or 0 when there is none.
    virtual uint32_t receive(std::span<uint8_t> buffer, uint64_t& sender, uint16_t channel) = 0;
    virtual void accept_session(uint64_t account) = 0;
    virtual void close_session(uint64_t account) = 0;
    // A carrier that evicts sessions when it has too many never evicts a protected one.
    virtual void protect_session(uint64_t account, bool is_protected) {}
    // For a client: how often it has lost its session with the server, which also ends the link.
    virtual uint32_t count_lost_sessions(uint64_t server) { return 0; }
    // Returns whether the latest loss was to another client with the same account.
    virtual bool is_session_replaced(uint64_t server) { return false; }

protected:
    ~mm_packet_carrier() = default;
};

class mm_p2p_packet_carrier final : public mm_packet_carrier
{
public:
    explicit mm_p2p_packet_carrier(mm_p2p_service& used) : service(used) {}

    void send(uint64_t account, std::span<const uint8_t> packet, uint16_t channel) override;
    uint32_t receive(std::span<uint8_t> buffer, uint64_t& sender, uint16_t channel) override;
    void accept_session(uint64_t account) override;
    void close_session(uint64_t account) override;
    void protect_session(uint64_t account, bool is_protected) override;
    uint32_t count_lost_sessions(uint64_t server) override;
    bool is_session_replaced(uint64_t server) override;

private:
    mm_p2p_service& service;
};
