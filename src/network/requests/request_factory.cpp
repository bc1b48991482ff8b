#include "foundation/class_row.h"
#include "network/record_serializer.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"

#define REQUEST_ROW(id, type) {id, #type, mm_create<c_client_to_server_request, type>},
static constexpr mm_class_row<c_client_to_server_request> request_rows[] = {CLIENT_TO_SERVER_REQUESTS(REQUEST_ROW)};

std::unique_ptr<c_client_to_server_request> create_request(uint32_t type_id)
{
    return mm_create_by_id(request_rows, type_id);
}

const char* get_request_name(uint32_t type_id)
{
    const auto* row = mm_find_row(request_rows, type_id);
    return row ? row->name + sizeof("c_client_to_server_request_") - 1 : "none";
}

void serialize_request_list(c_request_list& list, mm_byte_stream& stream)
{
    serialize_record_list(list, stream, create_request, [](uint32_t) { return true; });
}

#define INSTANTIATE_RECORD(id, type) template struct network_record<c_client_to_server_request, type>;
CLIENT_TO_SERVER_REQUESTS(INSTANTIATE_RECORD)
#undef INSTANTIATE_RECORD
