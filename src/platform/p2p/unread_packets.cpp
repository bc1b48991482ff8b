#include "platform/p2p/unread_packets.h"

void mm_p2p_packet::fill(uint16_t channel, std::span<const uint8_t> data)
{
    std::memcpy(content.data(), &channel, sizeof(channel));
    std::memcpy(content.data() + sizeof(channel), data.data(), data.size());
    size = static_cast<uint16_t>(data.size());
}

void mm_packet_list::push_back(mm_p2p_packet::e_list which, mm_p2p_packet& packet)
{
    packet.lists[which] = {last, nullptr};
    (last != nullptr ? last->lists[which].next : first) = &packet;
    last = &packet;
    ++count;
}

void mm_packet_list::remove(mm_p2p_packet::e_list which, mm_p2p_packet& packet)
{
    const mm_p2p_packet::links links = packet.lists[which];
    (links.previous != nullptr ? links.previous->lists[which].next : first) = links.next;
    (links.next != nullptr ? links.next->lists[which].previous : last) = links.previous;
    --count;
}

mm_packet_list& mm_unread_packets::list_of(uint16_t channel)
{
    auto& block = channels[channel / block_size];
    if (block == nullptr)
    {
        block = std::make_unique<channel_block>();
    }
    return (*block)[channel % block_size];
}

mm_p2p_packet& mm_unread_packets::take_unused()
{
    if (unused.empty())
    {
        packets.push_back(std::make_unique<mm_p2p_packet>());
        return *packets.back();
    }
    mm_p2p_packet& packet = *unused.back();
    unused.pop_back();
    return packet;
}

void mm_unread_packets::add(mm_packet_sender& sender, mm_p2p_packet& packet)
{
    if (sender.unread.count == max_per_sender)
    {
        remove(*sender.unread.first);
    }
    else if (all.count == max_total)
    {
        remove(*all.first);
    }
    packet.sender = &sender;
    list_of(packet.channel()).push_back(mm_p2p_packet::of_channel, packet);
    sender.unread.push_back(mm_p2p_packet::of_sender, packet);
    all.push_back(mm_p2p_packet::of_all, packet);
}

void mm_unread_packets::remove(mm_p2p_packet& packet)
{
    list_of(packet.channel()).remove(mm_p2p_packet::of_channel, packet);
    packet.sender->unread.remove(mm_p2p_packet::of_sender, packet);
    all.remove(mm_p2p_packet::of_all, packet);
    give_back(packet);
}

void mm_unread_packets::remove_all(mm_packet_sender& sender)
{
    while (sender.unread.first != nullptr)
    {
        remove(*sender.unread.first);
    }
}
