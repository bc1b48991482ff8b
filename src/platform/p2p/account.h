// Player accounts: an id is derived from a public key, and a signature with that key proves ownership.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

using mm_key_bytes = std::array<uint8_t, 32>; // public or secret, of either kind of key

// The ephemeral keys of one session. A proof signs both, so it can't be replayed in another session.
struct mm_session_keys
{
    mm_key_bytes client; // public
    mm_key_bytes server; // public
};

// The purpose of a proof. A proof for one purpose is invalid for the other.
enum class e_account_proof : uint8_t
{
    session,
    ticket
};

// As sent: public key, 8 bytes of nonce, signature.
using mm_account_proof = std::array<uint8_t, 104>;

constexpr uint64_t first_account_id = uint64_t(1) << 62; // the last one is twice this, less 1

// Returns whether a player's account can have this id.
constexpr bool is_account_id(uint64_t id)
{
    return id >= first_account_id && id - first_account_id < first_account_id;
}

struct mm_account_owner
{
    uint64_t id = 0;
    mm_key_bytes public_key = {};
};

class mm_account
{
public:
    // Reads the key file, or creates it if it is missing. An invalid file is left unchanged.
    [[nodiscard]] bool load_or_create(const std::string& key_file);

    uint64_t id() const { return owner.id; } // 0 before the key is there
    mm_account_proof prove(e_account_proof purpose, const mm_session_keys& keys) const;

private:
    void create();
    [[nodiscard]] bool use(std::span<const uint8_t> key_file_bytes);

    mm_account_owner owner;
    std::array<uint8_t, 8> nonce = {};
    mm_key_bytes seed = {};
    std::array<uint8_t, 64> signing_key = {};
};

// Returns the proof's owner if it is valid for this purpose and these keys.
std::optional<mm_account_owner> check_account_proof(std::span<const uint8_t> proof, e_account_proof purpose,
                                                    const mm_session_keys& keys);

// "account.key" in the user's data folder; empty when the user has none.
std::string get_default_key_file();
