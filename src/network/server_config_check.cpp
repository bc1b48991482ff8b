#include "network/server_config_check.h"

#include "foundation/io/archive.h"
#include "foundation/io/flag_text.h"
#include "foundation/io/xml_library.h"
#include "foundation/io/xml_mistake.h"
#include "foundation/log.h"
#include "network/server_settings.h"

#include <algorithm>
#include <charconv>
#include <numeric>
#include <set>
#include <vector>

namespace
{

std::string_view trim_spaces(std::string_view text)
{
    constexpr const char* spaces = " \t\r\n";
    text = text.substr(0, text.find_last_not_of(spaces) + 1);
    text.remove_prefix(std::min(text.find_first_not_of(spaces), text.size()));
    return text;
}

// Parses a number that fills the whole text, apart from surrounding spaces.
template <class number> bool parse_whole_text(std::string_view text, number& value)
{
    text = trim_spaces(text);
    text.remove_prefix(text.starts_with('+') ? 1 : 0);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size();
}

// These flags are written only when true.
bool is_omitted_flag(std::string_view name)
{
    return name == "infinite_money" || name == "sharks" || name == "megalodon" || name == "auto_refuel";
}

// Returns what the setting must be, or an empty string if the value is of that kind. The default shows the kind.
std::string find_value_mistake(const mm_xml_node& defaults, const std::string& name, std::string_view value)
{
    const auto* const attribute = defaults.first_attribute(name.c_str());
    const std::string_view example = attribute ? attribute->value() : is_omitted_flag(name) ? "false" : "";
    double real = 0;
    int64_t integer = 0;
    if (example == "true" || example == "false")
        return parse_flag(value) ? "" : "\"true\" or \"false\"";
    if (!parse_whole_text(example, real)) // a text or an unknown setting
        return "";
    if (example.find('.') != example.npos)
        return parse_whole_text(value, real) && std::isfinite(real) ? "" : "a number such as 0.5";
    return parse_whole_text(value, integer) ? "" : "a whole number such as 20000";
}

// Returns how many characters must be added, removed or replaced to turn one name into the other.
size_t count_typing_mistakes(std::string_view a, std::string_view b)
{
    std::vector<size_t> row(b.size() + 1); // for the first i characters of `a` and the first j ones of `b`
    std::iota(row.begin(), row.end(), size_t{0});
    for (size_t i = 1; i <= a.size(); ++i)
    {
        size_t diagonal = std::exchange(row[0], i);
        for (size_t j = 1; j <= b.size(); ++j)
            diagonal = std::exchange(row[j], std::min({row[j] + 1, row[j - 1] + 1, diagonal + (a[i - 1] != b[j - 1])}));
    }
    return row.back();
}

// Returns a question that names the setting that an unknown name resembles, or an empty string.
std::string suggest_setting(const mm_xml_node& known_settings, std::string_view unknown)
{
    size_t fewest = unknown.size() / 3 + 1;
    std::string_view closest;
    const auto compare = [&](const rapidxml::xml_base<char>& known)
    {
        if (const size_t mistakes = count_typing_mistakes(unknown, known.name()); mistakes < fewest)
        {
            fewest = mistakes;
            closest = known.name();
        }
    };
    for (const auto* setting = known_settings.first_attribute(); setting; setting = setting->next_attribute())
        compare(*setting);
    for (const auto* list = known_settings.first_node(); list; list = list->next_sibling())
        compare(*list);
    return closest.empty() ? "" : " Did you mean \"" + std::string(closest) + "\"?";
}

bool is_path_list(const mm_xml_node& list)
{
    return std::string_view(list.name()) == "playlists";
}

// Returns whether an element in one of the lists of accounts or addons has the right form.
bool is_list_entry(const mm_xml_node& entry, bool is_path)
{
    const char* const key = is_path ? "path" : "value";
    const rapidxml::xml_base<char>* value = entry.first_attribute(key);
    value = value ? value : entry.first_node(key);
    if (std::string_view(entry.name()) != (is_path ? "path" : "id"))
        return false;
    if (!value) // the server itself writes an account 0 or an empty path as <id/> or <path/>
        return !entry.first_attribute() && !entry.first_node();
    uint64_t id = 0;
    int64_t signed_id = 0; // how the server writes ids of 2^63 and above
    return is_path || parse_whole_text(value->value(), id) || parse_whole_text(value->value(), signed_id);
}

// Returns the first mistake in a text that is XML, with its line. Whatever can't be understood is one: a default in its
// place could open a server that was meant to be closed.
std::string find_mistake(const mm_string& text)
{
    std::string copy = text.c_str();
    rapidxml::xml_document<> document;
    document.parse<rapidxml::parse_default>(copy.data());
    const auto describe = [&](const rapidxml::xml_base<char>& item, const std::string& mistake)
    {
        const size_t line = get_line_number(text.view(), static_cast<size_t>(item.name() - copy.data()));
        return "line " + std::to_string(line) + ": " + mistake;
    };
    uint32_t count = 0;
    for (const mm_xml_node* node = document.first_node(); node; node = node->next_sibling())
    {
        const std::string name = node->name();
        if (node->type() == rapidxml::node_element && (name != "server_data" || ++count > 1))
            return describe(*node, name == "server_data" ? "a second <server_data>; there must be only one"
                                                         : "<" + name + "> must be inside <server_data>");
    }
    if (count == 0)
        return "there is no <server_data>";

    mm_archive written(e_archive_format::xml, true);
    c_server_settings default_settings;
    written.serialize("server_data", default_settings);
    const mm_xml_node& defaults = *mm_xml_document::first_child(written.node(), "server_data");
    std::set<std::string> names;
    // Another unknown setting may come from another version and is ignored.
    const auto find_correct_case = [&](const mm_string& name) -> std::string
    {
        for (const auto* known = defaults.first_attribute(); known; known = known->next_attribute())
            if (mm_string(known->name()).to_lower() == name.to_lower())
                return known->name();
        for (const auto* known = defaults.first_node(); known; known = known->next_sibling())
            if (mm_string(known->name()).to_lower() == name.to_lower())
                return known->name();
        return name.c_str();
    };
    const auto check_setting = [&](const rapidxml::xml_base<char>& item) -> std::string
    {
        const std::string name = item.name();
        if (const std::string correct = find_correct_case(name); correct != name)
            return describe(item, "\"" + name + "\" must be written \"" + correct + "\"");
        if (!names.insert(name).second) // only the first one would count, such as an empty password
            return describe(item, "\"" + name + "\" is given twice");
        const std::string expected = find_value_mistake(defaults, name, item.value());
        return expected.empty() ? "" : describe(item, name + "=\"" + item.value() + "\" must be " + expected);
    };
    const auto check_list = [&](const mm_xml_node& list) -> std::string
    {
        const bool holds_paths = is_path_list(list);
        const std::string form = std::string("an entry of <") + list.name() + "> must be of the form " +
                                 (holds_paths ? "<path path=\"FOLDER\"/>" : "<id value=\"NUMBER\"/>");
        if (list.first_attribute()) // such as <whitelist id="NUMBER"/>
            return describe(list, form);
        for (const mm_xml_node* entry = list.first_node(); entry; entry = entry->next_sibling())
            if (!is_list_entry(*entry, holds_paths))
                return describe(entry->name_size() ? *entry : list, form);
        return "";
    };
    std::string mistake;
    const mm_xml_node& root = *document.first_node("server_data");
    for (const auto* item = root.first_attribute(); item && mistake.empty(); item = item->next_attribute())
        mistake = check_setting(*item);
    for (const mm_xml_node* item = root.first_node(); item && mistake.empty(); item = item->next_sibling())
    {
        if (item->type() != rapidxml::node_element)
            continue;
        mistake = check_setting(*item); // an element may stand in for an attribute
        if (mistake.empty() && defaults.first_node(item->name()))
            mistake = check_list(*item);
    }
    return mistake;
}

} // namespace

bool is_server_config_usable(const mm_string& text)
{
    constexpr uint32_t max_port = 65534; // the query port is the next one

    // Nobody could enter a password in another encoding.
    std::string mistake =
        text.is_valid_utf8() ? find_xml_mistake(text) : "the file isn't UTF-8 text; save it in that encoding";
    if (mistake.empty())
        mistake = find_mistake(text);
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
    if (parse_whole_text(port_text, port) && port >= 1 && port <= max_port)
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
    const mm_xml_node* const effective = mm_xml_document::first_child(written.node(), "server_data");

    uint32_t warnings = 0;
    const auto warn = [&](const std::string& problem)
    {
        log_line("[WARNING] %s: %s", c_server_settings::file_name, problem.c_str());
        ++warnings;
    };
    // Each part of an element must be known and come once, since only the first one counts.
    const auto check_parts = [&](const mm_xml_node& element, std::set<std::string> known, bool has_text)
    {
        const std::string tag = std::string("<") + element.name() + ">";
        const auto check_part = [&](const rapidxml::xml_base<char>& part)
        {
            if (known.erase(part.name()) == 0)
                warn("\"" + std::string(part.name()) + "\" in " + tag + " is unknown or given twice, and is ignored.");
        };
        for (const auto* attribute = element.first_attribute(); attribute; attribute = attribute->next_attribute())
            check_part(*attribute);
        for (const mm_xml_node* child = element.first_node(); child; child = child->next_sibling())
            if (child->type() == rapidxml::node_element)
                check_part(*child);
            else if (child->type() != rapidxml::node_data || !std::exchange(has_text, false))
                warn("text in " + tag + " is ignored.");
    };
    const std::set<std::string> path_parts = {"path"}, account_parts = {"value", "name"};
    const auto check_value = [&](const std::string& name, const std::string& value)
    {
        const auto* const attribute = effective->first_attribute(name.c_str());
        if (!attribute && !is_omitted_flag(name))
            return warn("the setting \"" + name + "\" is unknown and is ignored." + suggest_setting(*effective, name));
        const std::string used = attribute ? attribute->value() : "false";
        double given_number = 0, used_number = 0;
        const bool is_flag = used == "true" || used == "false"; // these are understood or refused
        if (is_flag || value == used ||
            (parse_whole_text(value, given_number) && parse_whole_text(used, used_number) &&
             std::abs(given_number - used_number) < 1e-5))
            return;
        warn(name == "password" ? "the password is too long."
                                : name + "=\"" + value + "\" is not valid; using \"" + used + "\".");
    };
    for (const auto* attribute = root->first_attribute(); attribute; attribute = attribute->next_attribute())
        check_value(attribute->name(), attribute->value());
    for (const mm_xml_node* child = root->first_node(); child; child = child->next_sibling())
    {
        if (child->type() != rapidxml::node_element)
            warn("text in <server_data> is ignored.");
        else if (effective->first_node(child->name()))
            for (const mm_xml_node* entry = child->first_node(); entry; entry = entry->next_sibling())
                check_parts(*entry, is_path_list(*child) ? path_parts : account_parts, false);
        else
        {
            check_value(child->name(), child->value());
            if (effective->first_attribute(child->name()) || is_omitted_flag(child->name()))
                check_parts(*child, {}, true);
        }
    }
    return warnings;
}
