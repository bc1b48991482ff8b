// Received packets that haven't been read yet.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <vector>

struct mm_packet_sender;

struct mm_p2p_packet
{
    static constexpr uint32_t max_size = 1200;

    uint16_t channel() const
    {
        uint16_t result;
        std::memcpy(&result, content.data(), sizeof(result));
        return result;
    }
    std::span<const uint8_t> data() const { return {content.data() + sizeof(uint16_t), size}; }
    std::span<const uint8_t> sealed_content() const { return {content.data(), sizeof(uint16_t) + size}; }
    void fill(uint16_t channel, std::span<const uint8_t> data); // at most max_size bytes

    std::array<uint8_t, sizeof(uint16_t) + max_size> content; // as it travels: u16 channel, then the data
    uint16_t size = 0;                                        // of the data

private:
    friend class mm_unread_packets;
    friend struct mm_packet_list;

    // A packet is in three lists at once, each in arrival order.
    enum e_list
    {
        of_channel,
        of_sender,
        of_all,
        list_count
    };
    struct links
    {
        mm_p2p_packet* previous = nullptr;
        mm_p2p_packet* next = nullptr;
    };
    std::array<links, list_count> lists;
    mm_packet_sender* sender = nullptr;
};

struct mm_packet_list
{
    mm_p2p_packet* first = nullptr;
    mm_p2p_packet* last = nullptr;
    uint32_t count = 0;

private:
    friend class mm_unread_packets;
    void push_back(mm_p2p_packet::e_list which, mm_p2p_packet& packet);
    void remove(mm_p2p_packet::e_list which, mm_p2p_packet& packet);
};

// Base class of a packet's sender.
struct mm_packet_sender
{
    uint64_t id = 0;
    mm_packet_list unread;
};

class mm_unread_packets
{
public:
    // The oldest packet is dropped beyond these counts, so that an unread channel can't starve the others.
    static constexpr uint32_t max_per_sender = 4096;
    static constexpr uint32_t max_total = 32768; // 40 MB

    // Returns a free packet. The caller fills it and passes it to add or give_back.
    mm_p2p_packet& take_unused();
    void give_back(mm_p2p_packet& packet) { unused.push_back(&packet); }

    void add(mm_packet_sender& sender, mm_p2p_packet& packet);
    mm_p2p_packet* first(uint16_t channel) const // null when there is none
    {
        const auto& block = channels[channel / block_size];
        return block != nullptr ? (*block)[channel % block_size].first : nullptr;
    }
    static uint64_t sender_id(const mm_p2p_packet& packet) { return packet.sender->id; }
    void remove(mm_p2p_packet& packet);
    void remove_all(mm_packet_sender& sender);

private:
    static constexpr size_t block_size = 256;
    using channel_block = std::array<mm_packet_list, block_size>;
    mm_packet_list& list_of(uint16_t channel);

    std::array<std::unique_ptr<channel_block>, 65536 / block_size> channels; // blocks are made when needed
    mm_packet_list all;
    std::vector<std::unique_ptr<mm_p2p_packet>> packets;
    std::vector<mm_p2p_packet*> unused;
};
