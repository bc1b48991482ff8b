#include "foundation/class_row.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/session_events.h"
#include "network/events/tile_events.h"
#include "network/events/vehicle_events.h"
#include "network/events/wildlife_events.h"
#include "network/record_serializer.h"

#define EVENT_ROW(id, type) {id, #type, mm_create<c_server_to_client_event, type>},
static constexpr mm_class_row<c_server_to_client_event> event_rows[] = {SERVER_TO_CLIENT_EVENTS(EVENT_ROW)};

std::unique_ptr<c_server_to_client_event> create_event(uint32_t type_id)
{
    return mm_create_by_id(event_rows, type_id);
}

const char* get_event_name(uint32_t type_id)
{
    const auto* row = mm_find_row(event_rows, type_id);
    return row ? row->name + sizeof("c_server_to_client_event_") - 1 : "none";
}

void serialize_event_list(c_event_list& list, mm_byte_stream& stream)
{
    serialize_record_list(list, stream, create_event);
}

void c_body_motion::serialize(mm_byte_stream& stream)
{
    stream.serialize(kind);
    if (kind == absolute)
        stream.serialize(rotation, position);
    if (kind != relative)
        return;
    mm_vec3 narrow = stream.writing ? vec3_init_from_vec3d(position) : mm_vec3();
    stream.serialize(rotation, narrow);
    position = vec3d_init_from_vec3(narrow);
}

#define INSTANTIATE_RECORD(id, type) template struct network_record<c_server_to_client_event, type>;
SERVER_TO_CLIENT_EVENTS(INSTANTIATE_RECORD)
#undef INSTANTIATE_RECORD
