#include "platform/http_task.h"

#include "foundation/clock.h"
#include "platform/machine/limited_http_client.h"

void mm_http_manager_task_base::set_request(const mm_string& to_host, const mm_string& target, uint32_t timeout,
                                            uint32_t to_port)
{
    host = to_host;
    path = target;
    timeout_ms = timeout;
    port = to_port;
}

e_http_result mm_http_manager_task_base::get_result() const
{
    return get_state() == e_thread_task_state::done ? result : http_unfinished;
}

mm_http_manager_task::~mm_http_manager_task()
{
    cancel();
    wait_until_unused();
}

void mm_http_manager_task::fail(const char* error)
{
    result = http_failed;
    response = error;
}

void mm_http_manager_task::run()
{
    // Reject line breaks, which would let a script inject headers or a second request.
    constexpr std::string_view forbidden("\r\n\0", 3);
    if (path.view().find_first_of(forbidden) != std::string_view::npos || port < 1 || port > 65535)
        return fail("invalid request");

    const uint32_t start = get_time_milliseconds();
    const auto is_late = [&] { return get_time_milliseconds() - start > timeout_ms; };
    limited_http_client client(host.c_str(), static_cast<int>(port), [&] { return is_cancelled || is_late(); });
    client.set_connection_timeout(std::chrono::milliseconds(timeout_ms));
    client.set_url_encode(false);

    httplib::Request request;
    request.method = "GET";
    request.path = path.view();
    request.headers = {{"Accept-Encoding", "identity"},
                       {"Connection", "close"},
                       {"Content-type", "application/x-www-form-urlencoded"},
                       {"Accept", "text/plain"},
                       {"User-Agent", "Tidewright"}};
    std::string body;
    request.content_receiver = [&](const char* data, size_t size, uint64_t, uint64_t)
    {
        body.append(data, size);
        return body.size() <= max_response_size;
    };

    httplib::Response answer;
    httplib::Error error = httplib::Error::Success;
    if (!is_cancelled && client.send(request, answer, error))
    {
        response = body;
        result = http_completed;
    }
    else if (body.size() > max_response_size)
        fail("answer too large");
    else if (is_late() || error == httplib::Error::ConnectionTimeout)
        fail("timeout");
    else
        fail(error == httplib::Error::Connection ? "no connection" : "no valid answer");
}
