#include "platform/http_task.h"

#include "platform/platform.h"
#include "support/http_listener.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::StartsWith;

class http_task : public testing::Test
{
protected:
    std::unique_ptr<mm_http_manager_task> push(const mm_string& path, uint32_t timeout_ms, uint32_t port)
    {
        auto task = std::make_unique<mm_http_manager_task>();
        task->set_request("127.0.0.1", path, timeout_ms, port);
        EXPECT_EQ(task->get_result(), http_unfinished);
        platform.http_threads.push_task(task.get(), port);
        return task;
    }

    mm_platform platform;
    http_listener listener;
};

TEST_F(http_task, sends_the_request_and_returns_the_body_for_any_status)
{
    const auto task = push("/price?of=fish%20oil&n=1", 5000, listener.port);
    const std::string request = listener.receive();
    EXPECT_THAT(request, StartsWith("GET /price?of=fish%20oil&n=1 HTTP/1.1\r\n"));
    for (const char* header : {"Accept-Encoding: identity", "Connection: close", "Accept: text/plain",
                               "Content-type: application/x-www-form-urlencoded", "Host: 127.0.0.1"})
        EXPECT_THAT(request, HasSubstr(std::string("\r\n") + header));

    constexpr std::string_view body("no\0such fish", 12);
    listener.send("HTTP/1.1 404 Not Found\r\nContent-Type: text/plain\r\n\r\n");
    listener.send(body);
    listener.hang_up();
    task->wait();
    EXPECT_EQ(task->get_result(), http_completed);
    EXPECT_EQ(task->response, body);
}

// The listener keeps the connection open, so that only a complete answer ends the request.
TEST_F(http_task, understands_every_common_form_of_answer)
{
    const std::pair<const char*, const char*> answers[] = {
        {"HTTP/1.1 200 OK\nContent-Length: 2\n\nok", "ok"},
        {"HTTP/1.1 200\r\ncontent-length:2\r\n\r\nok", "ok"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2;x=1\r\nok\r\n00B\r\n and\r\nmore!\r\n0\r\n\r\n",
         "ok and\r\nmore!"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\nTrailer: X\r\n\r\n2\r\nok\r\n0\r\nX: 1\r\nY: 2\r\n\r\n",
         "ok"},
        {"HTTP/1.1 103 Early Hints\r\nLink: </a>\r\n\r\nHTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok", "ok"},
        {"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 102 Processing\r\n\r\nHTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok",
         "ok"},
        {"HTTP/1.1 304 Not Modified\r\nContent-Length: 100\r\n\r\n", ""},
        {"HTTP/1.1 204 No Content\r\n\r\n", ""},
        {"HTTP/1.1 200 OK\r\nX: a\r\n b\r\nno field\r\nContent-Length: 0\r\n\r\n", ""},
    };
    for (const auto& [answer, body] : answers)
    {
        const auto task = push("/", 5000, listener.port);
        listener.receive();
        listener.send(answer);
        task->wait();
        EXPECT_EQ(task->get_result(), http_completed) << answer << task->response.c_str();
        EXPECT_EQ(task->response, body) << answer;
    }
}

TEST_F(http_task, fails_in_time_with_a_reason)
{
    const auto silent = push("/", 100, listener.port);
    silent->wait();
    EXPECT_EQ(silent->get_result(), http_failed);
    EXPECT_EQ(silent->response, "timeout");

    // A response that trickles in byte by byte must not hold the worker past the timeout.
    listener.receive();
    const auto slow = push("/", 100, listener.port);
    listener.receive();
    while (listener.send("H"))
        usleep(1000);
    slow->wait();
    EXPECT_EQ(slow->response, "timeout");

    const auto broken = push("/", 5000, listener.port);
    listener.receive();
    listener.send("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf");
    listener.hang_up();
    broken->wait();
    EXPECT_EQ(broken->get_result(), http_failed);
    EXPECT_EQ(broken->response, "no valid answer");

    const auto cut = push("/", 5000, listener.port);
    listener.receive();
    listener.send("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n4\r\nhalf\r\n");
    listener.hang_up();
    cut->wait();
    EXPECT_EQ(cut->get_result(), http_failed);

    // Some servers repeat the request in the status line. A long one must not overflow the parser's stack.
    const auto repeated = push("/", 5000, listener.port);
    listener.receive();
    listener.send("HTTP/1.1 400 Bad request syntax " + std::string(60000, 'x') + "\r\n\r\n");
    repeated->wait();
    EXPECT_EQ(repeated->get_result(), http_failed);
    EXPECT_EQ(repeated->response, "no valid answer");

    uint16_t closed_port;
    {
        closed_port = http_listener().port;
    }
    const auto alone = push("/", 5000, closed_port);
    alone->wait();
    EXPECT_EQ(alone->get_result(), http_failed);
    EXPECT_EQ(alone->response, "no connection");
}

// A script's text must not add a request of its own to the one that it may make.
TEST_F(http_task, opens_no_connection_for_an_invalid_request)
{
    const std::pair<mm_string, uint32_t> cases[] = {
        {"/ HTTP/1.1\r\nX: y", listener.port},
        {"/\n", listener.port},
        {mm_string(std::string_view("/\0", 2)), listener.port},
        {"/", 0},
        {"/", 65536u + listener.port},
    };
    for (const auto& [path, port] : cases)
    {
        const auto task = push(path, 5000, port);
        task->wait();
        EXPECT_EQ(task->get_result(), http_failed) << path.view();
        EXPECT_EQ(task->response, "invalid request");
    }
    EXPECT_FALSE(listener.was_called());
}

TEST_F(http_task, can_be_abandoned_at_any_time)
{
    constexpr uint32_t for_ever = 1000000;
    auto deleted = push("/deleted", for_ever, listener.port);
    listener.receive();
    deleted.reset();

    auto running = push("/running", for_ever, listener.port);
    auto queued = push("/queued", for_ever, listener.port);
    const auto wanted = push("/wanted", for_ever, listener.port);
    listener.receive();
    platform.abandon(std::move(queued));
    platform.abandon(std::move(running));
    platform.delete_abandoned_tasks();
    EXPECT_THAT(listener.receive(), StartsWith("GET /wanted"));
    listener.send("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok");
    wanted->wait();
    EXPECT_EQ(wanted->response, "ok");
    platform.delete_abandoned_tasks();
}
