// Includes rapidxml with the configuration that all of its users must share.
#pragma once

#define RAPIDXML_STATIC_POOL_SIZE 1024
#define RAPIDXML_DYNAMIC_POOL_SIZE 65536
#define RAPIDXML_NO_STREAMS

#include <iterator>

#include <rapidxml/rapidxml.hpp>
#include <rapidxml/rapidxml_print.hpp>
