#include "platform/text/localization.h"

#include "foundation/io/file_system.h"
#include "foundation/io/xml_document.h"
#include "platform/text/built_in_texts.h"

mm_localization_table::mm_localization_table() : entries(built_in_texts.size()) {}

void mm_localization_table::set_text(uint32_t id, const char* text)
{
    entries[id].built_in_text = text;
    entries[id].translation = text;
}

void mm_localization_table::add_text_translation(const mm_string& key, const mm_string& text)
{
    keyed_texts.push_back({key, text, text});
}

mm_localization_table& get_localization_table()
{
    static mm_localization_table table;
    return table;
}

void fill_localization_table(mm_file_system& file_system)
{
    for (uint32_t id = 0; id < built_in_texts.size(); ++id)
        get_localization_table().set_text(id, built_in_texts[id]);
    load_definition_texts(file_system);
}

static void load_definition_file(const mm_string& text, const mm_string& prefix)
{
    mm_localization_table& table = get_localization_table();
    mm_xml_document document(false);
    if (!document.parse_text(text))
        return;
    mm_xml_node* definition = document.first_child(document.root(), "definition");
    const auto add_attribute = [&](mm_xml_node* node, const char* attribute, const mm_string& key)
    {
        mm_string value;
        document.serialize_string(node, attribute, value);
        table.add_text_translation(key, value);
    };

    // A definition without a name shows as its key.
    const mm_string name_key = prefix + "_name";
    mm_string name;
    document.serialize_string(definition, "name", name, name_key.c_str());
    if (name != name_key)
        table.add_text_translation(name_key, name);

    if (mm_xml_node* tooltip = document.first_child(definition, "tooltip_properties"))
    {
        add_attribute(tooltip, "description", prefix + "_desc");
        add_attribute(tooltip, "short_description", prefix + "_s_desc");
    }
    uint32_t number = 0;
    for (mm_xml_node* node = document.first_child(document.first_child(definition, "logic_nodes"), "logic_node"); node;
         node = document.next_sibling(node, "logic_node"))
    {
        const mm_string node_prefix = prefix + "_node" + mm_string::from_int(number++, "%u");
        add_attribute(node, "label", node_prefix + "_label");
        add_attribute(node, "description", node_prefix + "_desc");
    }
}

void load_definition_texts(mm_file_system& file_system)
{
    get_localization_table().keyed_texts.clear();
    mm_ring_queue<c_file_directory_entry> files;
    file_system.list_directory(files, "", false, false, mm_string("rom/data/definitions/"));
    for (const c_file_directory_entry& file : files)
    {
        const std::string_view path = file.file_path;
        const size_t name = path.rfind('/') + 1;
        const size_t dot = path.rfind('.');
        mm_string text;
        if (dot != path.npos && dot >= name &&
            !file_system.read_text_file(mm_file_root::plain_too, file.file_path, text))
            load_definition_file(text, "def_" + mm_string(path.substr(name, dot - name)));
    }
}

mm_string get_localized_text(e_text id)
{
    const uint32_t index = static_cast<uint32_t>(id);
    if (index >= built_in_texts.size())
        return {};
    const mm_localization_entry& entry = get_localization_table().entries[index];
    return entry.translation.empty() ? mm_string(entry.built_in_text) : entry.translation;
}

static bool replace_placeholder(mm_string& text, const mm_string& argument)
{
    const size_t position = text.view().find("###");
    if (position == std::string_view::npos)
        return false;
    const std::string_view view = text;
    mm_string replaced = view.substr(0, position);
    replaced += argument;
    replaced += view.substr(position + 3);
    text = std::move(replaced);
    return true;
}

mm_string get_localized_text_arg(e_text id, const mm_string& argument)
{
    mm_string text = get_localized_text(id);
    replace_placeholder(text, argument);
    return text;
}

mm_string get_localized_text_args(e_text id, const mm_string& argument_1, const mm_string& argument_2)
{
    mm_string text = get_localized_text(id);
    if (replace_placeholder(text, argument_1))
        replace_placeholder(text, argument_2);
    return text;
}

mm_string translate_text(const mm_string& key)
{
    for (const mm_localization_keyed_text& entry : get_localization_table().keyed_texts)
        if (entry.key == key)
            return entry.translation.empty() ? entry.text : entry.translation;
    return key;
}
