#include "platform/machine/limited_http_client.h"

#include <poll.h>

namespace
{

class limited_stream final : public httplib::Stream
{
public:
    limited_stream(socket_t used, const std::function<bool()>& is_over) : handle(used), over(is_over) {}

    bool is_readable() const override { return wait_for(POLLIN); }
    bool is_writable() const override { return wait_for(POLLOUT); }

    ssize_t read(char* out, size_t size) override
    {
        if (next == end)
        {
            const ssize_t received = is_readable() ? recv(handle, buffer, sizeof(buffer), 0) : -1;
            if (received <= 0)
                return received;
            next = buffer;
            end = buffer + received;
        }
        const size_t taken = std::min<size_t>(size, end - next);
        std::copy_n(next, taken, out);
        next += taken;
        // httplib reads lines byte by byte, and parses the status line with std::regex, which recurses for each
        // character.
        if (size == 1)
            line_size = *out == '\n' ? 0 : line_size + 1;
        return line_size > max_line_size ? -1 : static_cast<ssize_t>(taken);
    }

    ssize_t write(const char* data, size_t size) override
    {
        return is_writable() ? send(handle, data, size, MSG_NOSIGNAL) : -1;
    }

    // A client doesn't use these.
    void get_remote_ip_and_port(std::string&, int&) const override {}
    void get_local_ip_and_port(std::string&, int&) const override {}
    socket_t socket() const override { return handle; }

private:
    static constexpr size_t max_line_size = 8192;

    bool wait_for(short event) const
    {
        constexpr int look_up_ms = 20;
        while (!over())
        {
            pollfd waiting = {handle, event, 0};
            if (const int ready = poll(&waiting, 1, look_up_ms); ready > 0 || (ready < 0 && errno != EINTR))
                return ready > 0;
        }
        return false;
    }

    socket_t handle;
    const std::function<bool()>& over;
    char buffer[4096];
    const char* next = buffer;
    const char* end = buffer;
    size_t line_size = 0;
};

} // namespace

bool limited_http_client::process_socket(const Socket& used, std::function<bool(httplib::Stream&)> exchange)
{
    limited_stream stream(used.sock, over);
    return exchange(stream);
}
