#include "platform/p2p/sealed_link.h"

#include <array>
#include <cstring>

#include <sodium.h>

namespace
{

static_assert(mm_sealed_link::overhead == mm_sealed_link::header_size + crypto_aead_chacha20poly1305_ietf_ABYTES);
static_assert(sizeof(mm_key_bytes) == crypto_kx_SESSIONKEYBYTES);
static_assert(sizeof(mm_key_bytes) == crypto_aead_chacha20poly1305_ietf_KEYBYTES);

using nonce_bytes = std::array<uint8_t, crypto_aead_chacha20poly1305_ietf_NPUBBYTES>;

nonce_bytes make_nonce(const uint8_t* counter)
{
    nonce_bytes nonce = {};
    std::memcpy(nonce.data() + nonce.size() - 8, counter, 8);
    return nonce;
}

} // namespace

mm_key_pair make_session_key_pair()
{
    mm_key_pair pair;
    crypto_kx_keypair(pair.public_key.data(), pair.secret_key.data());
    return pair;
}

bool mm_sealed_link::start_client(const mm_key_pair& own, const mm_key_bytes& server_key)
{
    *this = {};
    return crypto_kx_client_session_keys(receive_key.data(), send_key.data(), own.public_key.data(),
                                         own.secret_key.data(), server_key.data()) == 0;
}

bool mm_sealed_link::start_server(const mm_key_pair& own, const mm_key_bytes& client_key)
{
    *this = {};
    return crypto_kx_server_session_keys(receive_key.data(), send_key.data(), own.public_key.data(),
                                         own.secret_key.data(), client_key.data()) == 0;
}

void mm_sealed_link::seal(uint8_t type, std::span<const uint8_t> content, uint8_t* datagram)
{
    ++last_sent;
    datagram[0] = type;
    std::memcpy(datagram + 1, &last_sent, 8);
    const nonce_bytes nonce = make_nonce(datagram + 1);
    crypto_aead_chacha20poly1305_ietf_encrypt(datagram + header_size, nullptr, content.data(), content.size(), datagram,
                                              header_size, nullptr, nonce.data(), send_key.data());
}

bool mm_sealed_link::open(std::span<const uint8_t> datagram, uint8_t* content)
{
    if (datagram.size() < overhead)
    {
        return false;
    }
    uint64_t counter;
    std::memcpy(&counter, datagram.data() + 1, 8);
    if (!is_new(counter))
    {
        return false;
    }
    const nonce_bytes nonce = make_nonce(datagram.data() + 1);
    if (crypto_aead_chacha20poly1305_ietf_decrypt(content, nullptr, nullptr, datagram.data() + header_size,
                                                  datagram.size() - header_size, datagram.data(), header_size,
                                                  nonce.data(), receive_key.data()) != 0)
    {
        return false;
    }
    mark_opened(counter);
    return true;
}

bool mm_sealed_link::is_new(uint64_t counter) const
{
    if (counter > newest_opened)
    {
        return true;
    }
    const uint64_t age = newest_opened - counter;
    return counter != 0 && age < window_size && (opened >> age & 1) == 0;
}

void mm_sealed_link::mark_opened(uint64_t counter)
{
    if (counter > newest_opened)
    {
        const uint64_t step = counter - newest_opened;
        opened = step < window_size ? opened << step : 0;
        newest_opened = counter;
    }
    opened |= uint64_t(1) << (newest_opened - counter);
}
