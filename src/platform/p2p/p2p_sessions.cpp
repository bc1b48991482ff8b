#include "platform/p2p/p2p_sessions.h"

#include "platform/p2p/p2p_event.h"

#include <algorithm>
#include <cstring>

#include <sodium.h>

namespace
{

enum e_datagram : uint8_t
{
    datagram_hello = 1,
    datagram_key = 2,
    datagram_proof = 3,
    datagram_ready = 4,
    datagram_packet = 5,
    datagram_close = 6,
    datagram_replaced = 7,
    datagram_cookie = 8,
    datagram_restarted = 9
};

constexpr size_t hello_size = 128;
constexpr size_t key_size = 1 + 2 * sizeof(mm_key_bytes);
constexpr size_t cookie_offset = 1 + 2 * sizeof(mm_key_bytes); // in a hello
constexpr size_t proof_size = sizeof(mm_account_proof) + mm_sealed_link::overhead;
static_assert(key_size <= hello_size && mm_sealed_link::overhead <= proof_size, "an answer must not be longer");
static_assert(sizeof(uint16_t) + mm_p2p_packet::max_size + mm_sealed_link::overhead ==
              mm_udp_socket::max_datagram_size);

constexpr uint64_t step_ms = 250;           // a client's interval for repeating a setup step
constexpr uint64_t set_up_ms = 10000;       // a client's timeout for the whole setup
constexpr uint32_t proofs_per_hello = 4;    // unanswered proofs before a client restarts the setup
constexpr uint32_t max_restart_notices = 4; // clients of earlier versions ignore them
constexpr uint64_t accept_ms = 10000;       // time for the server's owner to accept a new session
constexpr uint64_t closed_ms = 10000;       // time to read remaining packets after the other side closed
constexpr uint64_t silent_ms = 120000;      // idle timeout; an active link sends every second
constexpr uint64_t renewal_ms = 1000;       // silence after which a client's next packet renews the session
constexpr uint64_t admission_ms = 5000;     // time for an account's newest client before an earlier one may renew
constexpr uint64_t sweep_ms = 10;           // interval for checking all sessions
constexpr uint32_t max_held = 64;           // packets that wait for a session, or for its acceptance
constexpr size_t max_pending = 256;         // clients that have exchanged keys but not yet sent a proof
constexpr uint32_t pending_per_sweep = 16;  // each costs two key operations, so a flood must be limited
constexpr uint32_t pending_per_sweep_and_ip = 4;
constexpr uint64_t cookie_ms = 60000; // a cookie is valid for one to two of these
constexpr uint32_t batches_per_update = 8;

constexpr uint64_t first_server_id = uint64_t(1) << 56;

} // namespace

uint64_t make_server_id(mm_udp_address address)
{
    return first_server_id + (uint64_t(address.ip) << 16) + address.port;
}

std::optional<mm_udp_address> get_server_address(uint64_t server_id)
{
    const mm_udp_address address = {static_cast<uint32_t>(server_id >> 16), static_cast<uint16_t>(server_id)};
    if (server_id != make_server_id(address) || address.ip == 0 || address.port == 0)
    {
        return {};
    }
    return address;
}

struct mm_p2p_sessions::session : mm_packet_sender
{
    enum class e_state
    {
        hello, // a client's steps
        proof,
        open,
        closed,  // by the other side; earlier packets can still be read
        replaced // a client's, by a newer one of the same account
    };

    mm_udp_address address;
    e_state state = e_state::hello;
    bool accepted = false;
    bool is_admitted = false;      // protected since this client has opened it
    uint32_t restart_notices = 0;  // on a server, to send to a client that doesn't know yet that it lost its session
    uint32_t lost_count = 0;       // see count_lost_sessions
    mm_key_pair own_key;           // a client's, of its latest set-up
    cookie own_cookie = {};        // a client's, for its present address
    mm_key_bytes first_key = {};   // the client's key in the first set-up; 0 before that is complete
    mm_session_keys keys;          // of the link
    mm_session_keys earlier_keys;  // on a server, those before the client's last renewal
    mm_key_bytes account_key = {}; // of the player at the other end
    mm_sealed_link link;           // replaced by a renewal when the server answers it
    uint32_t proofs_sent = 0;
    uint64_t started = 0; // when the setup began, or on a server when the session opened
    uint64_t last_step = 0;
    uint64_t last_heard = 0;
    std::vector<mm_p2p_packet*> held; // waiting to be sent (client) or for acceptance (server)

    // Whether a client renews the session and can still read from the link that it had.
    bool is_renewing() const { return state == e_state::hello && first_key != mm_key_bytes(); }
    // On a server, returns the type of the answer to a proof.
    uint8_t next_proof_answer()
    {
        if (restart_notices == 0)
            return datagram_ready;
        --restart_notices;
        return datagram_restarted;
    }
};

struct mm_p2p_sessions::pending_client
{
    mm_udp_address address;
    mm_session_keys keys;
    mm_key_bytes first_key = {}; // of the session that the client renews, or 0
    mm_sealed_link link;
};

mm_p2p_sessions::mm_p2p_sessions(mm_p2p_event_queue& event_queue, mm_udp_socket::lose_function lose,
                                 size_t session_limit)
    : events(event_queue), socket(std::move(lose)), max_sessions(session_limit)
{
}

mm_p2p_sessions::~mm_p2p_sessions() = default;

bool mm_p2p_sessions::start_server(mm_udp_address local)
{
    is_server = true;
    randombytes_buf(cookie_secret.data(), cookie_secret.size());
    return socket.open(local);
}

bool mm_p2p_sessions::start_client(const mm_account& own_account, uint32_t local_ip)
{
    account = &own_account;
    return socket.open({local_ip, 0});
}

int mm_p2p_sessions::flush()
{
    socket.flush();
    return socket.get_handle();
}

void mm_p2p_sessions::update(uint64_t time)
{
    now = time;
    socket.flush();
    for (uint32_t i = 0; i < batches_per_update; ++i)
    {
        const std::span<const mm_udp_datagram> datagrams = socket.receive();
        for (const mm_udp_datagram& datagram : datagrams)
        {
            receive(datagram);
        }
        if (datagrams.size() < mm_udp_socket::batch_size)
        {
            break;
        }
    }

    if (now - last_sweep < sweep_ms)
    {
        return;
    }
    last_sweep = now;
    new_pending.clear();
    for (auto next = sessions.begin(); next != sessions.end();)
    {
        session& updated = *next->second;
        ++next; // advance first, since the session may be erased
        update_session(updated);
    }
}

void mm_p2p_sessions::update_session(session& updated)
{
    switch (updated.state)
    {
    case session::e_state::hello:
    case session::e_state::proof:
        // A renewal continues for longer, because the next set-up would count as a new session.
        if (now - updated.started >= set_up_ms &&
            (updated.first_key == mm_key_bytes() || now - updated.last_heard >= silent_ms))
        {
            events.post({e_p2p_event::session_connect_fail, updated.id});
            erase(updated);
        }
        else if (now - updated.last_step >= step_ms)
        {
            if (updated.proofs_sent == proofs_per_hello)
            {
                start_set_up(updated);
            }
            send_step(updated);
        }
        break;
    case session::e_state::open:
        if (!updated.accepted && now - updated.started >= accept_ms)
        {
            static_cast<void>(close(updated.id));
        }
        else if (now - updated.last_heard >= silent_ms)
        {
            erase(updated);
        }
        break;
    case session::e_state::replaced:
        if (now - updated.last_heard >= closed_ms)
        {
            erase(updated);
        }
        break;
    case session::e_state::closed:
        if (updated.unread.count == 0 || now - updated.last_heard >= closed_ms)
        {
            erase(updated);
        }
        break;
    }
}

void mm_p2p_sessions::receive(const mm_udp_datagram& datagram)
{
    if (datagram.data.empty() || datagram.data.size() > mm_udp_socket::max_datagram_size)
    {
        return;
    }
    switch (datagram.data[0])
    {
    case datagram_hello:
        receive_hello(datagram);
        break;
    case datagram_cookie:
        receive_cookie(datagram);
        break;
    case datagram_key:
        receive_key(datagram);
        break;
    case datagram_proof:
        receive_proof(datagram);
        break;
    case datagram_ready:
    case datagram_packet:
    case datagram_close:
    case datagram_replaced:
    case datagram_restarted:
        receive_sealed(datagram);
        break;
    }
}

mm_p2p_sessions::cookie mm_p2p_sessions::make_cookie(mm_udp_address address, uint32_t age) const
{
    const uint64_t content[] = {make_server_id(address), now / cookie_ms - age};
    cookie made;
    crypto_generichash(made.data(), made.size(), reinterpret_cast<const uint8_t*>(content), sizeof(content),
                       cookie_secret.data(), cookie_secret.size());
    return made;
}

void mm_p2p_sessions::receive_cookie(const mm_udp_datagram& datagram)
{
    constexpr size_t cookie_datagram_size = 1 + sizeof(mm_key_bytes) + sizeof(cookie);
    session* const with = find(datagram.from);
    if (is_server || datagram.data.size() != cookie_datagram_size || with == nullptr ||
        with->state != session::e_state::hello ||
        !std::ranges::equal(with->own_key.public_key, datagram.data.subspan(1, sizeof(mm_key_bytes))))
    {
        return;
    }
    const auto received = datagram.data.last(sizeof(cookie));
    if (!std::ranges::equal(with->own_cookie, received)) // otherwise the answer is to an earlier copy of the hello
    {
        std::ranges::copy(received, with->own_cookie.begin());
        send_step(*with);
    }
}

void mm_p2p_sessions::receive_hello(const mm_udp_datagram& datagram)
{
    if (!is_server || datagram.data.size() != hello_size)
    {
        return;
    }
    mm_key_bytes client_key;
    std::copy_n(datagram.data.data() + 1, client_key.size(), client_key.data());

    const auto shown = datagram.data.subspan(cookie_offset, sizeof(cookie));
    const cookie current = make_cookie(datagram.from, 0);
    if (!std::ranges::equal(shown, current) && !std::ranges::equal(shown, make_cookie(datagram.from, 1)))
    {
        std::array<uint8_t, 1 + sizeof(mm_key_bytes) + sizeof(cookie)> answer = {datagram_cookie};
        std::ranges::copy(current, std::ranges::copy(client_key, answer.data() + 1).out);
        socket.send(datagram.from, answer);
        return;
    }

    auto client = std::find_if(pending.begin(), pending.end(),
                               [&](const pending_client& entry) { return entry.address == datagram.from; });
    if (client == pending.end() || client->keys.client != client_key)
    {
        if (new_pending.size() == pending_per_sweep ||
            std::ranges::count(new_pending, datagram.from.ip) == pending_per_sweep_and_ip)
        {
            return;
        }
        new_pending.push_back(datagram.from.ip);
        const mm_key_pair own = make_session_key_pair();
        pending_client added = {datagram.from, {client_key, own.public_key}, {}, {}};
        std::copy_n(datagram.data.data() + 1 + client_key.size(), added.first_key.size(), added.first_key.data());
        if (!added.link.start_server(own, client_key))
        {
            return;
        }
        if (client != pending.end())
        {
            pending.erase(client);
        }
        else if (pending.size() == max_pending)
        {
            drop_pending_client();
        }
        client = pending.insert(pending.end(), added);
    }

    std::array<uint8_t, key_size> answer = {datagram_key};
    uint8_t* end = std::copy(client_key.begin(), client_key.end(), answer.data() + 1);
    std::copy(client->keys.server.begin(), client->keys.server.end(), end);
    socket.send(datagram.from, answer);
}

// Drops the oldest client of the IP address that has the most, so that a few addresses can't crowd out the others.
void mm_p2p_sessions::drop_pending_client()
{
    std::unordered_map<uint32_t, uint32_t> counts;
    for (const pending_client& client : pending)
    {
        ++counts[client.address.ip];
    }
    const uint32_t crowded = std::ranges::max_element(counts, {}, &std::pair<const uint32_t, uint32_t>::second)->first;
    pending.erase(std::ranges::find(pending, crowded, [](const pending_client& client) { return client.address.ip; }));
}

// Ends the longest-silent unprotected session of the IP address that has the most of them, for the same reason. A
// client on a slow line is silent for longer than those that flood the server. Returns false if all are protected.
bool mm_p2p_sessions::evict_session()
{
    std::unordered_map<uint32_t, uint32_t> counts;
    std::vector<session*> evictable;
    for (const auto& [id, candidate] : sessions)
    {
        if (!protected_accounts.contains(id))
        {
            evictable.push_back(candidate.get());
            ++counts[candidate->address.ip];
        }
    }
    if (evictable.empty())
    {
        return false;
    }
    const auto get_order = [&](const session* candidate)
    { return std::pair(UINT32_MAX - counts[candidate->address.ip], candidate->last_heard); };
    session& evicted = **std::ranges::min_element(evictable, {}, get_order);
    events.post({e_p2p_event::session_connect_fail, evicted.id}); // the owner has connections over it
    erase(evicted);
    return true;
}

void mm_p2p_sessions::receive_key(const mm_udp_datagram& datagram)
{
    session* with = find(datagram.from);
    if (is_server || datagram.data.size() != key_size || with == nullptr || with->state != session::e_state::hello ||
        !std::ranges::equal(with->own_key.public_key, datagram.data.subspan(1, sizeof(mm_key_bytes))))
    {
        return;
    }
    mm_session_keys keys = {with->own_key.public_key, {}};
    std::ranges::copy(datagram.data.last(sizeof(mm_key_bytes)), keys.server.data());
    mm_sealed_link link;
    if (link.start_client(with->own_key, keys.server))
    {
        with->keys = keys;
        with->link = link;
        with->state = session::e_state::proof;
        send_step(*with);
    }
}

void mm_p2p_sessions::receive_proof(const mm_udp_datagram& datagram)
{
    mm_account_proof proof;
    if (!is_server || datagram.data.size() != proof_size)
    {
        return;
    }
    session* known = find(datagram.from);
    if (known != nullptr && known->state == session::e_state::open && known->link.open(datagram.data, proof.data()))
    {
        send_sealed(*known, known->next_proof_answer(), {}); // the first one was lost
        return;
    }
    const auto client = std::find_if(pending.begin(), pending.end(),
                                     [&](const pending_client& entry) { return entry.address == datagram.from; });
    if (client == pending.end() || !client->link.open(datagram.data, proof.data()))
    {
        return;
    }
    pending_client proven = *client;
    pending.erase(client);
    const auto owner = check_account_proof(proof, e_account_proof::session, proven.keys);
    if (!owner)
    {
        return;
    }
    const session* newest = find(owner->id);
    if (proven.first_key != mm_key_bytes() && newest != nullptr && newest->state == session::e_state::open &&
        newest->first_key != proven.first_key)
    {
        if (newest->is_admitted)
        {
            send_sealed(proven.address, proven.link, datagram_replaced, {});
            return;
        }
        if (now - newest->started < admission_ms)
        {
            return;
        }
    }
    open_session(proven, *owner);
}

void mm_p2p_sessions::open_session(const pending_client& client, const mm_account_owner& owner)
{
    session* replaced = find(client.address);
    if (replaced != nullptr && replaced->id != owner.id)
    {
        erase(*replaced);
    }
    session* opened = find(owner.id);
    const bool is_new = opened == nullptr;
    if (opened != nullptr)
    {
        by_address.erase(make_server_id(opened->address));
        release_held(*opened);
    }
    else
    {
        if (sessions.size() == max_sessions && !evict_session())
            return;
        opened = sessions.emplace(owner.id, std::make_unique<session>()).first->second.get();
        opened->id = owner.id;
    }
    by_address[make_server_id(client.address)] = opened;
    opened->address = client.address;
    opened->state = session::e_state::open;
    opened->accepted = false;
    const mm_key_bytes& first_key = client.first_key != mm_key_bytes() ? client.first_key : client.keys.client;
    opened->earlier_keys = opened->first_key == first_key ? opened->keys : client.keys;
    opened->keys = client.keys;
    opened->is_admitted &= opened->first_key == first_key;
    if (is_new && client.first_key != mm_key_bytes() && !protected_accounts.contains(owner.id))
        opened->restart_notices = max_restart_notices;
    else if (opened->first_key != first_key)
        opened->restart_notices = 0;
    opened->first_key = first_key;
    opened->account_key = owner.public_key;
    opened->link = client.link;
    opened->started = now;
    opened->last_heard = now;
    send_sealed(*opened, opened->next_proof_answer(), {});
    events.post({e_p2p_event::session_request, opened->id});
}

void mm_p2p_sessions::receive_sealed(const mm_udp_datagram& datagram)
{
    session* from = find(datagram.from);
    if (from == nullptr ||
        (from->state != session::e_state::open && from->state != session::e_state::proof && !from->is_renewing()))
    {
        return;
    }
    if (datagram.data[0] == datagram_packet)
    {
        receive_packet(*from, datagram.data);
        return;
    }
    if (datagram.data.size() != mm_sealed_link::overhead || !from->link.open(datagram.data, nullptr))
    {
        return;
    }
    if (datagram.data[0] == datagram_replaced)
    {
        if (from->state == session::e_state::proof)
        {
            release_held(*from);
            from->last_heard = now;
            from->state = session::e_state::replaced;
            ++from->lost_count;
        }
        return;
    }
    if (datagram.data[0] == datagram_restarted && from->state == session::e_state::proof)
    {
        ++from->lost_count;
    }
    finish_set_up(*from);
    if (datagram.data[0] == datagram_close)
    {
        release_held(*from);
        from->state = session::e_state::closed;
    }
}

void mm_p2p_sessions::receive_packet(session& from, std::span<const uint8_t> datagram)
{
    constexpr size_t smallest = mm_sealed_link::overhead + sizeof(uint16_t) + 1;
    if (datagram.size() < smallest)
    {
        return;
    }
    mm_p2p_packet& packet = unread.take_unused();
    packet.size = static_cast<uint16_t>(datagram.size() - smallest + 1);
    if (!from.link.open(datagram, packet.content.data()))
    {
        unread.give_back(packet);
        return;
    }
    finish_set_up(from);
    from.restart_notices = 0;
    if (from.accepted)
    {
        unread.add(from, packet);
    }
    else if (from.held.size() < max_held)
    {
        from.held.push_back(&packet);
    }
    else
    {
        unread.give_back(packet);
    }
}

// Opens a client's session on any sealed datagram from the server, so a lost "ready" doesn't matter. Ends a renewal
// that wasn't needed, because the line was only interrupted.
void mm_p2p_sessions::finish_set_up(session& with)
{
    with.last_heard = now;
    if (with.state == session::e_state::open)
    {
        return;
    }
    with.state = session::e_state::open;
    if (with.first_key == mm_key_bytes())
    {
        with.first_key = with.keys.client;
    }
    for (const mm_p2p_packet* packet : with.held)
    {
        send_sealed(with, datagram_packet, packet->sealed_content());
    }
    release_held(with);
}

bool mm_p2p_sessions::send(uint64_t remote, std::span<const uint8_t> data, uint16_t channel, uint64_t time)
{
    now = time;
    if (data.empty() || data.size() > max_packet_size)
    {
        return false;
    }
    session* to = find(remote);
    if (!is_server)
    {
        const std::optional<mm_udp_address> address = get_server_address(remote);
        if (account == nullptr || !address)
        {
            return false;
        }
        if (to == nullptr)
        {
            to = sessions.emplace(remote, std::make_unique<session>()).first->second.get();
            to->id = remote;
            to->address = *address;
            to->accepted = true;
            to->state = session::e_state::closed;
            by_address[remote] = to;
        }
        const bool is_silent = to->state == session::e_state::open && now - to->last_heard >= renewal_ms;
        if (to->state == session::e_state::closed)
        {
            to->first_key = {};
        }
        if (to->state == session::e_state::closed || is_silent)
        {
            to->started = now;
            start_set_up(*to);
            send_step(*to);
        }
    }
    if (to == nullptr || to->state == session::e_state::closed || to->state == session::e_state::replaced)
    {
        return false;
    }

    if (to->state == session::e_state::open)
    {
        mm_p2p_packet packet;
        packet.fill(channel, data);
        send_sealed(*to, datagram_packet, packet.sealed_content());
        return true;
    }
    if (to->held.size() == max_held)
    {
        return false;
    }
    mm_p2p_packet& packet = unread.take_unused();
    packet.fill(channel, data);
    to->held.push_back(&packet);
    return true;
}

// Starts a setup with a fresh key, because the counters restart and a nonce must never be reused with a key.
void mm_p2p_sessions::start_set_up(session& with)
{
    with.state = session::e_state::hello;
    with.own_key = make_session_key_pair();
    with.proofs_sent = 0;
}

void mm_p2p_sessions::send_step(session& to)
{
    to.last_step = now;
    if (to.state == session::e_state::hello)
    {
        std::array<uint8_t, hello_size> hello = {datagram_hello};
        uint8_t* end = std::ranges::copy(to.own_key.public_key, hello.data() + 1).out;
        end = std::ranges::copy(to.first_key, end).out;
        std::ranges::copy(to.own_cookie, end);
        socket.send(to.address, hello);
        return;
    }
    ++to.proofs_sent;
    send_sealed(to, datagram_proof, account->prove(e_account_proof::session, to.keys));
}

void mm_p2p_sessions::send_sealed(session& to, uint8_t type, std::span<const uint8_t> content)
{
    send_sealed(to.address, to.link, type, content);
}

void mm_p2p_sessions::send_sealed(mm_udp_address address, mm_sealed_link& link, uint8_t type,
                                  std::span<const uint8_t> content)
{
    std::array<uint8_t, mm_udp_socket::max_datagram_size> datagram;
    link.seal(type, content, datagram.data());
    socket.send(address, {datagram.data(), content.size() + mm_sealed_link::overhead});
}

std::optional<mm_udp_address> mm_p2p_sessions::get_address(uint64_t remote) const
{
    const session* const found = find(remote);
    return found ? std::optional(found->address) : std::nullopt;
}

bool mm_p2p_sessions::accept(uint64_t remote)
{
    session* accepted = find(remote);
    if (accepted == nullptr)
    {
        return false;
    }
    if (!accepted->accepted)
    {
        accepted->accepted = true;
        for (mm_p2p_packet* packet : accepted->held)
        {
            unread.add(*accepted, *packet);
        }
        accepted->held.clear();
    }
    return true;
}

bool mm_p2p_sessions::close(uint64_t remote)
{
    protected_accounts.erase(remote);
    session* closed = find(remote);
    if (closed == nullptr)
    {
        return false;
    }
    if (closed->state == session::e_state::open)
    {
        send_sealed(*closed, datagram_close, {});
    }
    erase(*closed);
    return true;
}

void mm_p2p_sessions::protect(uint64_t remote, bool is_protected)
{
    if (is_protected)
        protected_accounts.insert(remote);
    else
        protected_accounts.erase(remote);
    if (session* const found = find(remote))
        found->is_admitted = is_protected;
}

std::optional<mm_account_proof> mm_p2p_sessions::make_ticket(uint64_t server) const
{
    const session* with = find(server);
    if (account == nullptr || with == nullptr || (with->state != session::e_state::open && !with->is_renewing()))
    {
        return {};
    }
    return account->prove(e_account_proof::ticket, with->keys);
}

uint32_t mm_p2p_sessions::count_lost_sessions(uint64_t server) const
{
    const session* with = find(server);
    return with != nullptr ? with->lost_count : 0;
}

bool mm_p2p_sessions::is_replaced(uint64_t server) const
{
    const session* with = find(server);
    return with != nullptr && with->state == session::e_state::replaced;
}

bool mm_p2p_sessions::check_ticket(std::span<const uint8_t> ticket, uint64_t remote) const
{
    const session* with = find(remote);
    if (!is_server || with == nullptr || with->state != session::e_state::open)
    {
        return false;
    }
    // The client may have renewed the session after it made the ticket.
    for (const mm_session_keys& keys : {with->keys, with->earlier_keys})
    {
        const auto owner = check_account_proof(ticket, e_account_proof::ticket, keys);
        if (owner && owner->id == remote && owner->public_key == with->account_key)
        {
            return true;
        }
    }
    return false;
}

void mm_p2p_sessions::release_held(session& holder)
{
    for (mm_p2p_packet* packet : holder.held)
    {
        unread.give_back(*packet);
    }
    holder.held.clear();
}

void mm_p2p_sessions::erase(session& erased)
{
    release_held(erased);
    unread.remove_all(erased);
    by_address.erase(make_server_id(erased.address));
    sessions.erase(uint64_t(erased.id));
}

mm_p2p_sessions::session* mm_p2p_sessions::find(uint64_t remote) const
{
    const auto found = sessions.find(remote);
    return found != sessions.end() ? found->second.get() : nullptr;
}

mm_p2p_sessions::session* mm_p2p_sessions::find(mm_udp_address address) const
{
    const auto found = by_address.find(make_server_id(address));
    return found != by_address.end() ? found->second : nullptr;
}
