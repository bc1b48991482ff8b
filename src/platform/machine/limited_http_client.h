// An HTTP client with an overall deadline, however slowly the other side sends.
#pragma once

#include <functional>

#include <httplib.h>

class limited_http_client final : public httplib::ClientImpl
{
public:
    // `is_over` is polled every 20 ms while connected; returning true fails the request.
    limited_http_client(const std::string& host, int port, std::function<bool()> is_over)
        : ClientImpl(host, port), over(std::move(is_over))
    {
    }

private:
    bool process_socket(const Socket& used, std::function<bool(httplib::Stream&)> exchange) override;

    std::function<bool()> over;
};
