#include "network/server_config_check.h"

#include "foundation/io/archive.h"
#include "foundation/io/xml_library.h"
#include "foundation/io/xml_mistake.h"
#include "foundation/log.h"
#include "network/server_settings.h"

#include <charconv>
#include <set>

namespace
{

// Parses a number that fills the whole text, apart from surrounding spaces.
template <class number> bool parse_whole_number(std::string_view text, number& value)
{
    text = text.substr(0, text.find_last_not_of(" \t\r\n") + 1);
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n+"), text.size()));
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size();
}

struct config_checker
{
    void warn(const std::string& problem)
    {
        log_line("[WARNING] %s: %s", c_server_settings::file_name, problem.c_str());
        ++warnings;
    }

    void check_value(const std::string& name, const std::string& given)
    {
        const auto* const attribute = effective->first_attribute(name.c_str());
        const bool is_omitted_flag = name == "infinite_money" || name == "sharks" || name == "megalodon" ||
                                     name == "auto_refuel"; // these are written only when true
        if (!attribute && !is_omitted_flag)
            return warn("the setting \"" + name + "\" is unknown and is ignored.");
        const std::string used = attribute ? attribute->value() : "false";
        double given_number = 0, used_number = 0;
        if (given == used || (parse_whole_number(given, given_number) && parse_whole_number(used, used_number) &&
                              std::abs(given_number - used_number) < 1e-5))
            return;
        warn(name == "password" ? "the password is too long."
                                : name + "=\"" + given + "\" is not valid; using \"" + used + "\".");
    }

    void check_list(const mm_xml_node* list)
    {
        const bool holds_paths = std::string_view(list->name()) == "playlists";
        const auto warn_about_entry = [&]
        {
            warn(std::string("an entry of <") + list->name() + "> is not of the form " +
                 (holds_paths ? "<path path=\"FOLDER\"/>." : "<id value=\"NUMBER\"/>."));
        };
        if (list->first_attribute()) // such as <whitelist id="NUMBER"/>
            warn_about_entry();
        for (const mm_xml_node* item = list->first_node(); item; item = item->next_sibling())
        {
            const char* const key = holds_paths ? "path" : "value";
            const rapidxml::xml_base<char>* value = item->first_attribute(key);
            value = value ? value : item->first_node(key);
            uint64_t id = 0;
            if (std::string_view(item->name()) != (holds_paths ? "path" : "id") || !value ||
                (!holds_paths && !parse_whole_number(value->value(), id)))
                warn_about_entry();
        }
    }

    const mm_xml_node* effective; // the loaded settings, written again
    uint32_t warnings = 0;
};

// Returns what is wrong with the top level of a text that is XML. Everything but one <server_data> would be ignored.
std::string find_top_level_mistake(const mm_string& text)
{
    std::string copy = text.c_str();
    rapidxml::xml_document<> document;
    document.parse<rapidxml::parse_default>(copy.data());
    uint32_t count = 0;
    for (const mm_xml_node* node = document.first_node(); node; node = node->next_sibling())
    {
        const std::string name(node->name(), node->name_size());
        if (node->type() != rapidxml::node_element || (name == "server_data" && ++count == 1))
            continue;
        const size_t line = get_line_number(text.view(), static_cast<size_t>(node->name() - copy.data()));
        return "line " + std::to_string(line) + ": " +
               (name == "server_data" ? "a second <server_data>; there must be only one"
                                      : "<" + name + "> must be inside <server_data>");
    }
    if (count == 0)
        return "there is no <server_data>";

    // Only the first one would count, such as an empty password.
    std::set<std::string> names;
    const auto find_repetition = [&](const rapidxml::xml_base<char>* item)
    {
        const std::string name(item->name(), item->name_size());
        const size_t line = get_line_number(text.view(), static_cast<size_t>(item->name() - copy.data()));
        return names.insert(name).second ? "" : "line " + std::to_string(line) + ": \"" + name + "\" is given twice";
    };
    std::string mistake;
    const mm_xml_node* const root = document.first_node("server_data");
    for (const auto* item = root->first_attribute(); item && mistake.empty(); item = item->next_attribute())
        mistake = find_repetition(item);
    for (const mm_xml_node* item = root->first_node(); item && mistake.empty(); item = item->next_sibling())
        if (item->type() == rapidxml::node_element)
            mistake = find_repetition(item);
    return mistake;
}

} // namespace

bool is_server_config_usable(const mm_string& text)
{
    constexpr uint32_t max_port = 65534; // the query port is the next one

    std::string mistake = find_xml_mistake(text);
    if (mistake.empty())
        mistake = find_top_level_mistake(text);
    mm_xml_document document(false);
    if (!mistake.empty() || !document.parse_text(text))
    {
        log_line("[ERROR] %s: %s", c_server_settings::file_name, mistake.c_str());
        return false;
    }
    mm_xml_node* const root = document.first_child(document.root(), "server_data");
    mm_string port_text;
    document.serialize_string(root, "port", port_text, "1");
    uint32_t port = 0;
    if (parse_whole_number(port_text, port) && port >= 1 && port <= max_port)
        return true;
    log_line("[ERROR] %s: port=\"%s\" is not between 1 and %u.", c_server_settings::file_name, port_text.c_str(),
             max_port);
    return false;
}

uint32_t warn_about_ignored_settings(const mm_string& text, const c_server_settings& loaded)
{
    mm_xml_document given(false);
    const bool is_parsed = given.parse_text(text);
    mm_assert(is_parsed);
    const mm_xml_node* const root = given.first_child(given.root(), "server_data");

    mm_archive written(e_archive_format::xml, true);
    c_server_settings settings = loaded;
    written.serialize("server_data", settings);
    config_checker checker = {mm_xml_document::first_child(written.node(), "server_data")};

    for (const auto* attribute = root->first_attribute(); attribute; attribute = attribute->next_attribute())
        checker.check_value(attribute->name(), attribute->value());
    for (const mm_xml_node* child = given.first_child(root); child; child = given.next_sibling(child))
    {
        if (!checker.effective->first_node(child->name()))
            checker.check_value(child->name(), child->value()); // an element may stand in for an attribute
        else
            checker.check_list(child);
    }
    return checker.warnings;
}
