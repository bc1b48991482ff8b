// Answers a script's HTTP request with any bytes, as any program on the same machine may.
#include "platform/http_task.h"
#include "require.h"
#include "support/http_listener.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static http_listener peer;
    mm_http_manager_task task;
    task.set_request("127.0.0.1", "/", 1000, peer.port);
    std::thread answer(
        [&]
        {
            peer.receive();
            peer.send({reinterpret_cast<const char*>(data), size});
            peer.hang_up();
        });
    task.run();
    answer.join();
    require(task.response.length() <= std::max<size_t>(size, 32)); // an error's text is short
    return 0;
}
