#include "platform/machine/limited_http_client.h"

#include <poll.h>

namespace
{

// Gives httplib the answer in the simple form that it understands: without interim answers, chunks and trailers, with
// complete line ends, and with the length of the body if that is known.
class limited_stream final : public httplib::Stream
{
public:
    limited_stream(socket_t used, const std::function<bool()>& is_over) : handle(used), over(is_over) {}

    bool is_readable() const override { return wait_for(POLLIN); }
    bool is_writable() const override { return wait_for(POLLOUT); }

    ssize_t read(char* out, size_t size) override
    {
        if (head.empty() && !read_head())
            return -1;
        if (head_position == head.size())
            return read_body(out, size);
        const size_t taken = std::min(size, head.size() - head_position);
        std::copy_n(&head[head_position], taken, out);
        head_position += taken;
        return static_cast<ssize_t>(taken);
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

    ssize_t receive(char* out, size_t size)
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
        return static_cast<ssize_t>(taken);
    }

    // Reads a line without its end, which may lack the carriage return.
    bool read_line(std::string& line)
    {
        line.clear();
        for (char character; receive(&character, 1) == 1; line += character)
        {
            if (character == '\n')
            {
                if (line.ends_with('\r'))
                    line.pop_back();
                return true;
            }
            if (line.size() == max_line_size)
                return false;
        }
        return false;
    }

    // Reads the status line and the header fields up to the empty line. Returns false if the answer isn't HTTP.
    bool read_head()
    {
        constexpr std::string_view protocol = "HTTP/1.";
        constexpr int switching_protocols = 101, no_content = 204, not_modified = 304;
        int status = 0;
        for (std::string line; status < 200 && status != switching_protocols;)
        {
            if (!read_line(line) || !line.starts_with(protocol))
                return false;
            const size_t code = line.find(' ');
            status = code == std::string::npos ? 0 : std::atoi(&line[code]);
            if (status < 100 || status > 999)
                return false;
            head = "HTTP/1.1 " + std::to_string(status) + " \r\n";
            body_left = UINT64_MAX;
            is_chunked = false;
            while (read_line(line) && !line.empty())
            {
                read_field(line);
                if (head.size() > max_head_size)
                    return false;
            }
            if (!line.empty())
                return false;
        }
        if (status == no_content || status == not_modified)
            is_chunked = false, body_left = 0;
        if (is_chunked)
            body_left = 0;
        else if (body_left != UINT64_MAX)
            head += "Content-Length: " + std::to_string(body_left) + "\r\n";
        head += "\r\n";
        return true;
    }

    void read_field(const std::string& line)
    {
        const size_t colon = line.find(':');
        if (colon == std::string::npos || colon == 0 || line[0] == ' ' || line[0] == '\t')
            return;
        std::string name = line.substr(0, colon), value = line.substr(colon + 1);
        for (std::string* const text : {&name, &value})
            std::ranges::transform(*text, text->begin(), [](unsigned char c) { return std::tolower(c); });
        if (name == "transfer-encoding")
            is_chunked = value.find("chunked") != std::string::npos;
        else if (name == "content-length")
            body_left = std::strtoull(value.c_str(), nullptr, 10);
        else
            head += line + "\r\n";
    }

    ssize_t read_body(char* out, size_t size)
    {
        if (is_chunked && body_left == 0 && !read_chunk_size())
            return -1;
        if (body_left == 0)
            return 0;
        const ssize_t received = receive(out, std::min<uint64_t>(size, body_left));
        if (received <= 0)
            return is_chunked ? -1 : received;
        body_left -= body_left == UINT64_MAX ? 0 : static_cast<uint64_t>(received);
        if (is_chunked && body_left == 0)
        {
            std::string line; // the end of the chunk's last line
            if (!read_line(line) || !line.empty())
                return -1;
        }
        return received;
    }

    // Leaves 0 after the last chunk, and skips its trailers.
    bool read_chunk_size()
    {
        std::string line;
        char* number_end = nullptr;
        if (!read_line(line))
            return false;
        body_left = std::strtoull(line.c_str(), &number_end, 16);
        if (number_end == line.c_str())
            return false;
        is_chunked = body_left > 0;
        while (body_left == 0 && read_line(line) && !line.empty())
            ;
        return true;
    }

    static constexpr size_t max_line_size = 8192, max_head_size = 65536;

    socket_t handle;
    const std::function<bool()>& over;
    char buffer[4096];
    const char* next = buffer;
    const char* end = buffer;
    std::string head;
    size_t head_position = 0;
    uint64_t body_left = 0; // of the body or the chunk; the largest number if the body ends with the connection
    bool is_chunked = false;
};

} // namespace

bool limited_http_client::process_socket(const Socket& used, std::function<bool(httplib::Stream&)> exchange)
{
    limited_stream stream(used.sock, over);
    return exchange(stream);
}
