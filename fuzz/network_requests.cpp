#include "network/requests/request.h"
#include "record_list_target.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    return fuzz_record_list(data, size, serialize_request_list);
}
