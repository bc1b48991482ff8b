// An HTTP client whose requests end in time, however slowly the other side sends.
#pragma once

#include <functional>

#include <httplib.h>

class limited_http_client final : public httplib::ClientImpl
{
public:
    // Asked every 20 ms once there is a connection. True ends the request, which then fails.
    limited_http_client(const std::string& host, int port, std::function<bool()> is_over)
        : ClientImpl(host, port), over(std::move(is_over))
    {
    }

private:
    bool process_socket(const Socket& used, std::function<bool(httplib::Stream&)> exchange) override;

    std::function<bool()> over;
};
