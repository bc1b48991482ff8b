// A local HTTP peer for scripts: accepts connections one at a time on an unused port.
#pragma once

#include <algorithm>
#include <stdexcept>
#include <string>
#include <thread>

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

class http_listener
{
public:
    http_listener()
    {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof(address);
        auto* const any = reinterpret_cast<sockaddr*>(&address);
        if (bind(listening, any, size) != 0 || listen(listening, 8) != 0 || getsockname(listening, any, &size) != 0)
            throw std::runtime_error("No port is free");
        port = ntohs(address.sin_port);
    }
    ~http_listener()
    {
        hang_up();
        close(listening);
    }

    // Returns the next complete request. The connection stays open for the reply.
    std::string receive()
    {
        hang_up();
        connection = accept(listening, nullptr, nullptr);
        std::string request;
        char byte;
        while (!request.ends_with("\r\n\r\n") && recv(connection, &byte, 1, 0) == 1)
            request += byte;
        constexpr std::string_view length = "Content-Length: ";
        if (const size_t at = request.find(length); at != std::string::npos)
        {
            std::string body(std::stoul(request.substr(at + length.size())), 0);
            request += body.substr(0, std::max<ssize_t>(0, recv(connection, body.data(), body.size(), MSG_WAITALL)));
        }
        return request;
    }

    // Returns false if the other side has closed the connection.
    bool send(std::string_view text)
    {
        return ::send(connection, text.data(), text.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(text.size());
    }

    void hang_up()
    {
        if (connection >= 0)
            close(connection);
        connection = -1;
    }

    bool was_called()
    {
        pollfd calls = {listening, POLLIN, 0};
        return poll(&calls, 1, 0) > 0;
    }

    uint16_t port = 0;

private:
    int listening = socket(AF_INET, SOCK_STREAM, 0);
    int connection = -1;
};
