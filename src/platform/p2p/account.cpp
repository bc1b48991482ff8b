#include "platform/p2p/account.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include <fcntl.h>
#include <sodium.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

// An id holds only 62 bits of a hash, so each key also needs a proof of work of this many zero bits. That makes
// searching for a key with a given id infeasible, while verification costs one hash.
constexpr uint32_t work_bits = 20;

constexpr size_t nonce_size = 8;
constexpr size_t key_file_size = crypto_sign_SEEDBYTES + nonce_size;
static_assert(sizeof(mm_account_proof) == crypto_sign_PUBLICKEYBYTES + nonce_size + crypto_sign_BYTES);

// The first 64 bits of BLAKE2b(label, public key, nonce).
uint64_t hash_key(std::string_view label, const mm_key_bytes& public_key, std::span<const uint8_t, nonce_size> nonce)
{
    std::array<uint8_t, 4 + sizeof(mm_key_bytes) + nonce_size> message;
    uint8_t* end = std::copy(label.begin(), label.end(), message.data());
    end = std::copy(public_key.begin(), public_key.end(), end);
    end = std::copy(nonce.begin(), nonce.end(), end);

    std::array<uint8_t, 32> hash;
    crypto_generichash(hash.data(), hash.size(), message.data(), end - message.data(), nullptr, 0);
    uint64_t result = 0;
    for (size_t i = 0; i < 8; ++i)
    {
        result = result << 8 | hash[i];
    }
    return result;
}

bool has_work(const mm_key_bytes& public_key, std::span<const uint8_t, nonce_size> nonce)
{
    return hash_key("work", public_key, nonce) >> (64 - work_bits) == 0;
}

uint64_t player_id(const mm_key_bytes& public_key, std::span<const uint8_t, nonce_size> nonce)
{
    return first_account_id + (hash_key("id", public_key, nonce) >> 2);
}

using signed_text = std::array<uint8_t, 8 + 2 * sizeof(mm_key_bytes)>;

std::span<const uint8_t> write_signed_text(signed_text& text, e_account_proof purpose, const mm_session_keys& keys)
{
    const std::string_view label = purpose == e_account_proof::session ? "session" : "ticket";
    uint8_t* end = std::copy(label.begin(), label.end(), text.data());
    end = std::copy(keys.client.begin(), keys.client.end(), end);
    end = std::copy(keys.server.begin(), keys.server.end(), end);
    return {text.data(), end};
}

enum class e_read_result
{
    missing,
    failed,
    read
};

// A file of any other size fails: it isn't a key.
e_read_result read_key_file(const std::string& path, std::array<uint8_t, key_file_size>& bytes)
{
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0)
    {
        return errno == ENOENT ? e_read_result::missing : e_read_result::failed;
    }
    std::array<uint8_t, key_file_size + 1> content;
    const ssize_t size = read(file, content.data(), content.size());
    close(file);
    if (size != static_cast<ssize_t>(key_file_size))
    {
        return e_read_result::failed;
    }
    std::copy_n(content.data(), key_file_size, bytes.data());
    return e_read_result::read;
}

// Never replaces an existing file: if another process wrote a key first, that key is used.
bool write_key_file(const std::string& path, std::span<const uint8_t> bytes)
{
    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);

    std::string temporary = path + ".XXXXXX";
    const int file = mkostemp(temporary.data(), O_CLOEXEC); // mode 0600
    if (file < 0)
    {
        return false;
    }
    bool written = write(file, bytes.data(), bytes.size()) == static_cast<ssize_t>(bytes.size());
    written = fsync(file) == 0 && written;
    written = close(file) == 0 && written;
    written = written && (link(temporary.c_str(), path.c_str()) == 0 || errno == EEXIST);
    unlink(temporary.c_str());
    return written;
}

} // namespace

bool mm_account::load_or_create(const std::string& key_file)
{
    std::array<uint8_t, key_file_size> bytes;
    e_read_result result = read_key_file(key_file, bytes);
    if (result == e_read_result::missing)
    {
        create();
        std::copy(seed.begin(), seed.end(), bytes.begin());
        std::copy(nonce.begin(), nonce.end(), bytes.begin() + seed.size());
        if (!write_key_file(key_file, bytes))
        {
            return false;
        }
        result = read_key_file(key_file, bytes);
    }
    return result == e_read_result::read && use(bytes);
}

void mm_account::create()
{
    randombytes_buf(seed.data(), seed.size());
    crypto_sign_seed_keypair(owner.public_key.data(), signing_key.data(), seed.data());
    uint64_t candidate = 0;
    randombytes_buf(&candidate, sizeof(candidate));
    do
    {
        ++candidate;
        std::memcpy(nonce.data(), &candidate, nonce.size());
    } while (!has_work(owner.public_key, nonce));
}

bool mm_account::use(std::span<const uint8_t> key_file_bytes)
{
    std::copy_n(key_file_bytes.data(), seed.size(), seed.data());
    std::copy_n(key_file_bytes.data() + seed.size(), nonce.size(), nonce.data());
    crypto_sign_seed_keypair(owner.public_key.data(), signing_key.data(), seed.data());
    if (!has_work(owner.public_key, nonce))
    {
        return false;
    }
    owner.id = player_id(owner.public_key, nonce);
    return true;
}

mm_account_proof mm_account::prove(e_account_proof purpose, const mm_session_keys& keys) const
{
    mm_account_proof proof;
    uint8_t* end = std::copy(owner.public_key.begin(), owner.public_key.end(), proof.data());
    end = std::copy(nonce.begin(), nonce.end(), end);
    signed_text buffer;
    const std::span<const uint8_t> text = write_signed_text(buffer, purpose, keys);
    crypto_sign_detached(end, nullptr, text.data(), text.size(), signing_key.data());
    return proof;
}

std::optional<mm_account_owner> check_account_proof(std::span<const uint8_t> proof, e_account_proof purpose,
                                                    const mm_session_keys& keys)
{
    if (proof.size() != sizeof(mm_account_proof))
    {
        return {};
    }
    mm_account_owner owner;
    std::copy_n(proof.data(), owner.public_key.size(), owner.public_key.data());
    const auto nonce = proof.subspan<sizeof(mm_key_bytes), nonce_size>();
    if (!has_work(owner.public_key, nonce))
    {
        return {};
    }
    signed_text buffer;
    const std::span<const uint8_t> text = write_signed_text(buffer, purpose, keys);
    const uint8_t* signature = proof.data() + sizeof(mm_key_bytes) + nonce_size;
    if (crypto_sign_verify_detached(signature, text.data(), text.size(), owner.public_key.data()) != 0)
    {
        return {};
    }
    owner.id = player_id(owner.public_key, nonce);
    return owner;
}

std::string get_default_key_file()
{
    const char* data_folder = std::getenv("XDG_DATA_HOME");
    if (data_folder != nullptr && data_folder[0] == '/')
    {
        return std::string(data_folder) + "/Tidewright/account.key";
    }
    const char* home = std::getenv("HOME");
    return home != nullptr && home[0] == '/' ? std::string(home) + "/.local/share/Tidewright/account.key" : "";
}
