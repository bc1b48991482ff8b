#include "foundation/io/xml_document.h"

#include "foundation/io/file_system.h"
#include "foundation/io/xml_library.h"
#include "foundation/io/xml_mistake.h"
#include "foundation/io/xml_read_log.h"
#include "foundation/math/geometry.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <unordered_map>
#include <vector>

// Finds the contents of a long element by their names. Walking to each of them would take quadratic time.
struct xml_name_index
{
    explicit xml_name_index(const mm_xml_node& element)
    {
        for (const auto* attribute = element.first_attribute(); attribute; attribute = attribute->next_attribute())
            attributes.try_emplace(attribute->name(), attribute);
        for (mm_xml_node* child = element.first_node(); child; child = child->next_sibling())
            if (child->type() == rapidxml::node_element)
                children.try_emplace(child->name(), child);
    }

    std::unordered_map<std::string_view, const rapidxml::xml_attribute<char>*> attributes; // the first of each name
    std::unordered_map<std::string_view, mm_xml_node*> children;
};

struct mm_xml_document::tree : rapidxml::xml_document<char>
{
    void clear()
    {
        indices.clear();
        spare_elements.clear();
        std::ranges::fill(names, nullptr);
        xml_document::clear();
    }

    const char* copy_text(std::string_view text)
    {
        char* const copy = allocate_string(nullptr, text.size() + 1);
        copy[text.copy(copy, text.size())] = 0;
        return copy;
    }

    // Finds an earlier copy by the name's address, which is that of a literal in most cases, and checks its text.
    const char* copy_name(std::string_view name)
    {
        const uintptr_t address = reinterpret_cast<uintptr_t>(name.data());
        const char*& copy = names[(address ^ address >> 6) % std::size(names)];
        if (!copy || copy != name)
            copy = copy_text(name);
        return copy;
    }

    // The pool never frees anything, so a written tree reuses its names and the elements that were removed as empty.
    std::vector<mm_xml_node*> spare_elements;
    const char* names[64] = {};
    std::unordered_map<const mm_xml_node*, xml_name_index> indices; // of long elements, made when they are searched
    bool is_parsed = false;                                         // and doesn't change
};

mm_xml_document::mm_xml_document(bool writing) : document(std::make_unique<tree>()), writing(writing)
{
    if (writing)
    {
        mm_xml_node* const declaration = document->allocate_node(rapidxml::node_declaration);
        document->append_node(declaration);
        append_attribute(declaration, "version", "1.0");
        append_attribute(declaration, "encoding", "UTF-8");
    }
}

mm_xml_document::~mm_xml_document()
{
    destroy_pool();
}

void mm_xml_document::destroy_pool()
{
    document->clear();
}

// ---- Parsing ----

namespace
{

// A lookup table for character classes.
class character_set
{
public:
    constexpr explicit character_set(std::string_view members)
    {
        for (const char member : members)
            is_member[static_cast<uint8_t>(member)] = true;
    }
    constexpr bool has(char c) const { return is_member[static_cast<uint8_t>(c)]; }

private:
    bool is_member[256] = {};
};

using namespace std::string_view_literals;
constexpr character_set spaces(" \t\r\n");
constexpr character_set text_ends("<\0"sv);
constexpr character_set double_quote_ends("\"\0"sv);
constexpr character_set single_quote_ends("'\0"sv);
constexpr character_set element_name_ends(" \t\r\n/>?\0"sv);
constexpr character_set attribute_name_ends("=>\0"sv);

// Measures nesting depth without recursion. It must recognize exactly the tags that rapidxml does; otherwise crafted
// input could pass this check and overflow the parser's stack.
class depth_scanner
{
public:
    explicit depth_scanner(const char* text, const char* mistake = nullptr) : position(text), mistake(mistake) {}

    bool is_deeper_than(uint32_t max_depth)
    {
        uint32_t depth = 0;
        while (position && skip_until(text_ends))
        {
            ++position;
            const char* const name = position;
            if (*position == '/')
            {
                depth -= depth > 0;
                if (position < mistake && !open_elements.empty())
                {
                    last_closed = open_elements.back();
                    open_elements.pop_back();
                }
                skip_behind("", ">");
            }
            else if (*position == '?')
                skip_behind("?", "?>");
            else if (*position == '!')
                skip_special();
            else if (enter_element())
            {
                if (name < mistake)
                    open_elements.push_back(name);
                if (++depth > max_depth)
                    return true;
            }
        }
        return false;
    }

    // Returns the '=' of the last attribute that begins before the mistake, or null.
    const char* find_last_equals_sign()
    {
        is_deeper_than(UINT32_MAX);
        return last_equals_sign;
    }

    // Returns the name of the element that the last closing tag before the mistake ends, or null.
    const char* find_last_closed()
    {
        is_deeper_than(UINT32_MAX);
        return last_closed;
    }

private:
    bool starts_with(const char* token) const { return std::strncmp(position, token, std::strlen(token)) == 0; }

    // Advances past the first `end` after the token `start`. If there is none, the text can't parse and the scan stops.
    void skip_behind(const char* start, const char* end)
    {
        position = std::strstr(position + std::strlen(start), end);
        if (position)
            position += std::strlen(end);
    }

    void skip_special()
    {
        if (starts_with("!--"))
            skip_behind("!--", "-->");
        else if (starts_with("![CDATA["))
            skip_behind("![CDATA[", "]]>");
        else if (starts_with("!DOCTYPE") && spaces.has(position[8]))
            skip_doctype();
        else
            skip_behind("!", ">");
    }

    // Advances to the first '>' outside brackets.
    void skip_doctype()
    {
        uint32_t brackets = 0;
        for (; *position && (brackets || *position != '>'); ++position)
        {
            if (*position == '[')
                ++brackets;
            else if (*position == ']' && brackets)
                --brackets;
        }
    }

    // Scans a start tag, and returns false if it is self-closing. Quotes count only at the start of a value, since
    // names may contain them. The result doesn't matter for a tag that the parser rejects, because parsing stops there.
    bool enter_element()
    {
        skip_until(element_name_ends);
        while (skip_until(attribute_name_ends) && *position == '=')
        {
            if (position < mistake)
                last_equals_sign = position;
            ++position;
            skip_spaces();
            if (!skip_value())
                return false;
        }
        return position[-1] != '/';
    }

    // Returns false if no quoted value starts here or it is unterminated.
    bool skip_value()
    {
        const char quote = *position;
        if (quote != '"' && quote != '\'')
            return false;
        ++position;
        if (!skip_until(quote == '"' ? double_quote_ends : single_quote_ends))
            return false;
        ++position;
        return true;
    }

    // Returns false at the end of the text. Every set of end characters includes the terminating zero.
    bool skip_until(const character_set& ends)
    {
        while (!ends.has(*position))
            ++position;
        return *position != 0;
    }
    void skip_spaces()
    {
        while (spaces.has(*position))
            ++position;
    }

    const char* position;
    const char* mistake;
    const char* last_equals_sign = nullptr;
    const char* last_closed = nullptr;
    std::vector<const char*> open_elements; // the names of those that begin before the mistake
};

} // namespace

bool mm_xml_document::parse_source_text()
{
    const bool is_text = source_text.empty() || *source_text.c_str() != '\0';
    if (is_text && !depth_scanner(source_text.c_str()).is_deeper_than(max_depth))
    {
        try
        {
            document->parse<rapidxml::parse_default>(source_text.data());
            document->is_parsed = !writing;
            return true;
        }
        catch (const rapidxml::parse_error&)
        {
        }
    }
    document->clear();
    return false;
}

size_t get_line_number(std::string_view text, size_t position)
{
    const std::string_view before = text.substr(0, position);
    return 1 + static_cast<size_t>(std::count(before.begin(), before.end(), '\n'));
}

// Names the attribute in or behind which the parser failed: a missing quote is noticed only at the next one, which may
// be lines below. Leaves out the value, since it may be a password.
static std::string describe_last_attribute(std::string_view text, size_t mistake)
{
    const char* const equals_sign = depth_scanner(text.data(), text.data() + mistake).find_last_equals_sign();
    if (!equals_sign)
        return {};
    std::string_view before = text.substr(0, static_cast<size_t>(equals_sign - text.data()));
    while (!before.empty() && spaces.has(before.back()))
        before.remove_suffix(1);
    size_t start = before.size();
    while (start > 0 && !spaces.has(before[start - 1]) && before[start - 1] != '"' && before[start - 1] != '\'')
        --start;
    if (start > 0 && !spaces.has(before[start - 1])) // the rest of a value that contains a quote
        return {};
    const size_t line = get_line_number(text, start);
    return " after " + std::string(before.substr(start)) + "=" +
           (line == get_line_number(text, mistake) ? "" : " in line " + std::to_string(line));
}

// Names the element that a closing tag of another name ends: it is probably the one that lacks its own.
static std::string describe_unclosed_element(std::string_view text, size_t mistake)
{
    const char* const name = depth_scanner(text.data(), text.data() + mistake).find_last_closed();
    if (!name)
        return {};
    const size_t start = static_cast<size_t>(name - text.data());
    return "; <" + std::string(text.substr(start, text.find_first_of(" \t\r\n/>", start) - start)) + "> in line " +
           std::to_string(get_line_number(text, start)) + " isn't closed";
}

std::string find_xml_mistake(const mm_string& text)
{
    if (!text.empty() && *text.c_str() == '\0')
        return "line 1: begins with a zero byte";
    if (depth_scanner(text.c_str()).is_deeper_than(mm_xml_document::max_depth))
        return "too many levels of elements";
    const auto find = [&]<int flags>() -> std::string
    {
        std::string copy = text.c_str();
        try
        {
            rapidxml::xml_document<> document;
            document.parse<flags>(copy.data());
            return {};
        }
        catch (const rapidxml::parse_error& error)
        {
            const size_t position = static_cast<size_t>(error.where<char>() - copy.data());
            const std::string expected = error.what();
            return "line " + std::to_string(get_line_number(text.view(), position)) + ": " + expected +
                   (expected.starts_with("expected")         ? describe_last_attribute(text.view(), position)
                    : expected == "invalid closing tag name" ? describe_unclosed_element(text.view(), position)
                                                             : "");
        }
    };
    // Closing tags of the wrong name are accepted, but if the text fails because of one, that is the place to name.
    return find.operator()<rapidxml::parse_default>().empty()
               ? std::string()
               : find.operator()<rapidxml::parse_validate_closing_tags>();
}

bool mm_xml_document::parse_text(const mm_string& text)
{
    document->clear();
    source_text = text;
    return parse_source_text();
}

bool mm_xml_document::load_file(mm_file_system& file_system, mm_file_root root, const mm_string& path)
{
    document->clear();
    source_text = mm_string();
    return !file_system.read_text_file(root, path, source_text) && parse_source_text();
}

// ---- Printing ----

namespace
{

// Buffers the printer's output, which arrives one character at a time.
struct text_sink
{
    void flush(uint32_t used) { out.append(std::string_view(piece, used)); }

    mm_string& out;
    char piece[4096] = {};
};

enum class part_of_text : uint8_t
{
    content,
    element_name,
    attributes
};

// Output iterator for rapidxml's printer, which passes it by value and returns it. Writes line breaks and tabs in
// attributes as character references, since other XML readers take them for spaces. Names may contain quotes, so only
// those behind the '=' of an attribute begin a value.
struct text_sink_iterator
{
    text_sink_iterator& operator*() { return *this; }
    text_sink_iterator& operator++() { return *this; }
    text_sink_iterator& operator++(int) { return *this; }
    void operator=(char c)
    {
        if (quote != 0)
        {
            quote = c == quote ? '\0' : quote;
            if (const char* const reference = c == '\n' ? "&#10;" : c == '\r' ? "&#13;" : c == '\t' ? "&#9;" : nullptr)
            {
                for (const char* next = reference; *next; ++next)
                    write(*next);
                return;
            }
        }
        else if (part == part_of_text::attributes && previous == '=' && (c == '"' || c == '\''))
            quote = c;
        else if (c == '<' || c == '>')
            part = c == '<' ? part_of_text::element_name : part_of_text::content;
        else if (c == ' ' && part == part_of_text::element_name)
            part = part_of_text::attributes;
        previous = c;
        write(c);
    }
    void write(char c)
    {
        if (used == sizeof(sink->piece))
            sink->flush(std::exchange(used, 0));
        sink->piece[used++] = c;
    }

    text_sink* sink;
    uint32_t used = 0; // of the sink's piece
    char quote = '\0'; // of the attribute that is being written
    char previous = '\0';
    part_of_text part = part_of_text::content;
};

} // namespace

void mm_xml_document::print(mm_string& out, bool indent) const
{
    text_sink sink = {out};
    sink.flush(rapidxml::print(text_sink_iterator{&sink}, *document, indent ? 0 : rapidxml::print_no_indenting).used);
}

// ---- What is ignored ----

static thread_local mm_xml_read_log* read_log = nullptr;

mm_xml_read_log::mm_xml_read_log()
{
    mm_assert(!read_log);
    read_log = this;
}

mm_xml_read_log::~mm_xml_read_log()
{
    read_log = nullptr;
}

std::string mm_xml_read_log::find_mistake(const mm_xml_node& node) const
{
    const std::string ignored = find_ignored(node);
    return ignored.empty() ? bad_number : ignored + " is ignored";
}

std::string mm_xml_read_log::find_ignored(const mm_xml_node& node) const
{
    const auto* const id = node.first_attribute("id");
    const std::string place = node.name_size() == 0 ? std::string()
                                                    : " in <" + std::string(node.name()) +
                                                          (id ? " id=\"" + std::string(id->value()) + "\">" : ">");
    for (const auto* attribute = node.first_attribute(); attribute; attribute = attribute->next_attribute())
        if (!read_items.contains(attribute))
            return attribute->name() + place;
    for (const mm_xml_node* child = node.first_node(); child; child = child->next_sibling())
    {
        if (child->type() != rapidxml::node_element)
            continue;
        const std::string ignored =
            read_items.contains(child) ? find_ignored(*child) : "<" + std::string(child->name()) + ">" + place;
        if (!ignored.empty())
            return ignored;
    }
    return {};
}

template <class item_type> static item_type* note_read(item_type* item)
{
    if (read_log && item)
        read_log->note_read(item);
    return item;
}

// ---- The tree ----

static constexpr uint32_t max_walked_items = 64; // then an index is faster

static bool has_name(const rapidxml::xml_base<char>& item, const char* name)
{
    return std::strcmp(item.name(), name) == 0;
}

static mm_xml_node* find_element(mm_xml_node* node, const char* name)
{
    for (; node; node = node->next_sibling())
        if (node->type() == rapidxml::node_element && (!name || has_name(*node, name)))
            break;
    return node;
}

mm_xml_node* mm_xml_document::root() const
{
    return document.get();
}

// Returns null for an element of a tree that is being written.
static const xml_name_index* find_index(const mm_xml_node& element)
{
    auto* const owner = static_cast<mm_xml_document::tree*>(element.document());
    return owner && owner->is_parsed ? &owner->indices.try_emplace(&element, element).first->second : nullptr;
}

static mm_xml_node* find_first_child(const mm_xml_node* node, const char* name)
{
    mm_xml_node* child = node ? node->first_node() : nullptr;
    for (uint32_t i = 0; child && i < max_walked_items; ++i, child = child->next_sibling())
        if (child->type() == rapidxml::node_element && (!name || has_name(*child, name)))
            return child;
    const xml_name_index* const index = child && name ? find_index(*node) : nullptr;
    if (!index)
        return find_element(child, name);
    const auto found = index->children.find(name);
    return found != index->children.end() ? found->second : nullptr;
}

mm_xml_node* mm_xml_document::first_child(const mm_xml_node* node, const char* name)
{
    return note_read(find_first_child(node, name));
}

mm_xml_node* mm_xml_document::next_sibling(const mm_xml_node* node, const char* name)
{
    return node && node->parent() ? note_read(find_element(node->next_sibling(), name)) : nullptr;
}

mm_xml_node* mm_xml_document::get_parent(const mm_xml_node* node)
{
    return node ? node->parent() : nullptr;
}

const char* mm_xml_document::get_name(const mm_xml_node* node)
{
    return node ? node->name() : "";
}

const char* mm_xml_document::copy_text(std::string_view text)
{
    return document->copy_text(text);
}

mm_xml_node* mm_xml_document::append_child(mm_xml_node* node, const char* name)
{
    if (!node)
        return nullptr;
    std::vector<mm_xml_node*>& spare = document->spare_elements;
    mm_xml_node* const child = spare.empty() ? document->allocate_node(rapidxml::node_element) : spare.back();
    if (!spare.empty())
        spare.pop_back();
    const std::string_view text = name;
    child->name(document->copy_name(text), text.size());
    node->append_node(child);
    return child;
}

void mm_xml_document::remove_if_empty(mm_xml_node* child)
{
    if (child && child->parent() && !child->first_node() && !child->first_attribute() && child->value_size() == 0)
    {
        tree* const owner = static_cast<tree*>(child->document());
        child->parent()->remove_node(child);
        owner->spare_elements.push_back(child);
    }
}

mm_xml_node* mm_xml_document::child_node(mm_xml_node* node, const char* name)
{
    return writing ? append_child(node, name) : first_child(node, name);
}

void mm_xml_document::append_attribute(mm_xml_node* node, std::string_view name, std::string_view text)
{
    if (!node)
        return;
    rapidxml::xml_attribute<char>* const attribute = document->allocate_attribute();
    attribute->name(document->copy_name(name), name.size());
    attribute->value(copy_text(text), text.size());
    node->append_attribute(attribute);
}

static const rapidxml::xml_attribute<char>* find_attribute(const mm_xml_node& node, const char* name)
{
    const rapidxml::xml_attribute<char>* attribute = node.first_attribute();
    for (uint32_t i = 0; attribute && !has_name(*attribute, name); ++i, attribute = attribute->next_attribute())
        if (const xml_name_index* const index = i == max_walked_items ? find_index(node) : nullptr)
        {
            const auto found = index->attributes.find(name);
            return found != index->attributes.end() ? found->second : nullptr;
        }
    return attribute;
}

// Finds a value's text in an attribute, or else in a child element. Returns false if there is neither.
static bool find_text(const mm_xml_node* node, const char* name, std::string_view& text)
{
    if (!node)
        return false;
    if (const auto* const attribute = note_read(find_attribute(*node, name)))
    {
        text = {attribute->value(), attribute->value_size()};
        return true;
    }
    const mm_xml_node* const child = mm_xml_document::first_child(node, name);
    if (child)
        text = {child->value(), child->value_size()};
    return child;
}

// ---- Numbers as text ----

namespace
{

// Skips leading white space and a plus sign, as strtod does.
std::string_view start_of_number(std::string_view text)
{
    while (!text.empty() && (text[0] == ' ' || (text[0] >= '\t' && text[0] <= '\r')))
        text.remove_prefix(1);
    if (text.size() > 1 && text[0] == '+' && text[1] != '-')
        text.remove_prefix(1);
    return text;
}

// Parses up to the first non-digit. Returns 0 if there are no digits, and saturates on overflow.
int64_t parse_integer(std::string_view text)
{
    text = start_of_number(text);
    int64_t value = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc::result_out_of_range)
        return text[0] == '-' ? INT64_MIN : INT64_MAX;
    return value;
}

bool is_number(std::string_view text)
{
    text = start_of_number(text);
    while (!text.empty() && spaces.has(text.back()))
        text.remove_suffix(1);
    double value = 0;
    return !text.empty() &&
           std::from_chars(text.data(), text.data() + text.size(), value).ptr == text.data() + text.size();
}

// Returns 0 if there is no number, and an infinity on overflow.
double parse_float(std::string_view text)
{
    text = start_of_number(text);
    double value = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc::result_out_of_range)
        return std::strtod(mm_string(text).c_str(), nullptr);
    return value;
}

constexpr size_t number_text_size = 328; // the longest text of a double, -1.8e308, has 317 characters

constexpr int printed_decimals = 6;

// Returns the end of the text.
char* print_millionths(bool is_negative, uint64_t millionths, char (&out)[number_text_size])
{
    char* point = out;
    if (is_negative)
        *point++ = '-';
    point = std::to_chars(point, std::end(out), millionths / 1000000).ptr;
    *point = '.';
    uint32_t fraction = millionths % 1000000;
    for (int place = printed_decimals; place > 0; --place, fraction /= 10)
        point[place] = static_cast<char>('0' + fraction % 10);
    return point + 1 + printed_decimals;
}

// Formats like "%f", and returns the end of the text.
char* print_fixed(double value, char (&out)[number_text_size])
{
    // Fast path: round the value times a million to an integer. Large values, and those close to a tie where the
    // multiplication's rounding error could matter, use std::to_chars.
    const double scaled = std::fabs(value) * 1e6;
    if (scaled < 4e12)
    {
        const uint64_t millionths = static_cast<uint64_t>(scaled);
        const double rest = scaled - static_cast<double>(millionths);
        if (std::fabs(rest - 0.5) > 0.001)
            return print_millionths(std::signbit(value), millionths + (rest > 0.5), out);
    }
    return std::to_chars(out, std::end(out), value, std::chars_format::fixed, printed_decimals).ptr;
}

// Formats like "%f", without trailing zeros or a trailing point.
std::string_view print_float(double value, char (&out)[number_text_size])
{
    const char* end = print_fixed(value, out);
    while (end[-1] == '0')
        --end;
    end -= end[-1] == '.';
    return {out, end};
}

// Returns an empty string for a number that is omitted. A non-finite number is replaced with the default.
template <class value_type>
std::string_view print_number(value_type value, value_type default_value, bool skip, char (&out)[number_text_size])
{
    if (!std::isfinite(value))
        value = default_value;
    if (skip && value == default_value)
        return {};
    if constexpr (std::is_floating_point_v<value_type>)
        return print_float(value, out);
    else
        return {out, std::to_chars(out, std::end(out), static_cast<int64_t>(value)).ptr};
}

template <class value_type> value_type read_number(const mm_xml_node* node, const char* name, value_type default_value)
{
    std::string_view text;
    if (!find_text(node, name, text))
        return default_value;
    if (read_log && !is_number(text))
        read_log->note_bad_number(std::string(name) + "=\"" + std::string(text) + "\" isn't a number");
    value_type value;
    if constexpr (std::is_floating_point_v<value_type>)
        value = static_cast<value_type>(parse_float(text));
    else
        value = static_cast<value_type>(parse_integer(text));
    return std::isfinite(value) ? value : default_value;
}

} // namespace

// ---- Values ----

void mm_xml_document::serialize_string(mm_xml_node* node, const char* name, mm_string& value, const char* default_value,
                                       bool skip, uint32_t max_length)
{
    if (writing)
    {
        // Stop at the first zero byte, which would end the document for the parser.
        if (!skip || !value.equals(default_value))
            append_attribute(node, name, value.c_str());
        return;
    }
    std::string_view text = default_value;
    if (find_text(node, name, text))
        text = text.substr(0, max_length);
    value.assign(text);
}

void mm_xml_document::serialize_bool(mm_xml_node* node, const char* name, bool& value, bool default_value, bool skip)
{
    std::string_view text;
    if (!writing)
        value = find_text(node, name, text) ? text == "true" : default_value;
    else if (!skip || value != default_value)
        append_attribute(node, name, value ? "true" : "false");
}

template <class value_type>
void mm_xml_document::serialize_number(mm_xml_node* node, const char* name, value_type& value, value_type default_value,
                                       bool skip)
{
    char room[number_text_size];
    if (!writing)
        value = read_number(node, name, default_value);
    else if (const std::string_view text = print_number(value, default_value, skip, room); !text.empty())
        append_attribute(node, name, text);
}

void mm_xml_document::serialize_u8(mm_xml_node* node, const char* name, uint8_t& value, uint8_t default_value)
{
    serialize_number(node, name, value, default_value, true);
}

void mm_xml_document::serialize_u16(mm_xml_node* node, const char* name, uint16_t& value, uint16_t default_value)
{
    serialize_number(node, name, value, default_value, true);
}

void mm_xml_document::serialize_u32(mm_xml_node* node, const char* name, uint32_t& value, uint32_t default_value,
                                    bool skip)
{
    serialize_number(node, name, value, default_value, skip);
}

void mm_xml_document::serialize_u64(mm_xml_node* node, const char* name, uint64_t& value, uint64_t default_value,
                                    bool skip)
{
    serialize_number(node, name, value, default_value, skip);
}

void mm_xml_document::serialize_i32(mm_xml_node* node, const char* name, int32_t& value, int32_t default_value)
{
    serialize_number(node, name, value, default_value, true);
}

void mm_xml_document::serialize_i64(mm_xml_node* node, const char* name, int64_t& value, int64_t default_value)
{
    serialize_number(node, name, value, default_value, true);
}

void mm_xml_document::serialize_f32(mm_xml_node* node, const char* name, float& value, float default_value, bool skip)
{
    serialize_number(node, name, value, default_value, skip);
}

void mm_xml_document::serialize_f64(mm_xml_node* node, const char* name, double& value, double default_value)
{
    serialize_number(node, name, value, default_value, true);
}

// ---- Values with components ----

// Matrix elements are named by column and row. The tree points to these names instead of copying them.
static constexpr const char* mat3_names[] = {"00", "01", "02", "10", "11", "12", "20", "21", "22"};
static constexpr const char* mat4_names[] = {"00", "01", "02", "03", "10", "11", "12", "13",
                                             "20", "21", "22", "23", "30", "31", "32", "33"};
static constexpr const char* vector_names[] = {"x", "y", "z", "w"};
static constexpr const char* color_names[] = {"r", "g", "b", "a"};

template <class component_type, class value_type>
void mm_xml_document::serialize_components(mm_xml_node* node, const char* name, value_type& value,
                                           const value_type& default_value, const char* const* names)
{
    mm_xml_node* const child = child_node(node, name);
    if (!child)
    {
        if (!writing)
            value = default_value;
        return;
    }
    component_type* const components = reinterpret_cast<component_type*>(&value);
    const component_type* const defaults = reinterpret_cast<const component_type*>(&default_value);
    char room[number_text_size];
    for (size_t i = 0; i < sizeof(value_type) / sizeof(component_type); ++i)
        if (!writing)
            components[i] = read_number(child, names[i], defaults[i]);
        else if (const std::string_view text = print_number(components[i], defaults[i], true, room); !text.empty())
            child->append_attribute(document->allocate_attribute(names[i], copy_text(text), 0, text.size()));
}

void mm_xml_document::serialize_vec2f(mm_xml_node* node, const char* name, mm_vec2& value, const mm_vec2& default_value)
{
    serialize_components<float>(node, name, value, default_value, vector_names);
}

void mm_xml_document::serialize_vec2i(mm_xml_node* node, const char* name, mm_vec2i& value,
                                      const mm_vec2i& default_value)
{
    serialize_components<int32_t>(node, name, value, default_value, vector_names);
}

void mm_xml_document::serialize_vec3f(mm_xml_node* node, const char* name, mm_vec3& value, const mm_vec3& default_value)
{
    serialize_components<float>(node, name, value, default_value, vector_names);
}

void mm_xml_document::serialize_vec3d(mm_xml_node* node, const char* name, mm_vec3d& value,
                                      const mm_vec3d& default_value)
{
    serialize_components<double>(node, name, value, default_value, vector_names);
}

void mm_xml_document::serialize_vec3i(mm_xml_node* node, const char* name, mm_vec3i& value,
                                      const mm_vec3i& default_value)
{
    serialize_components<int32_t>(node, name, value, default_value, vector_names);
}

void mm_xml_document::serialize_vec4f(mm_xml_node* node, const char* name, mm_vec4& value, const mm_vec4& default_value)
{
    serialize_components<float>(node, name, value, default_value, vector_names);
}

void mm_xml_document::serialize_color(mm_xml_node* node, const char* name, mm_color8& value,
                                      const mm_color8& default_value)
{
    serialize_components<uint8_t>(node, name, value, default_value, color_names);
}

void mm_xml_document::serialize_mat4f(mm_xml_node* node, const char* name, mm_mat4& value, const mm_mat4& default_value)
{
    serialize_components<float>(node, name, value, default_value, mat4_names);
}

void mm_xml_document::serialize_mat4d(mm_xml_node* node, const char* name, mm_mat4d& value,
                                      const mm_mat4d& default_value)
{
    serialize_components<double>(node, name, value, default_value, mat4_names);
}

void mm_xml_document::serialize_mat3i(mm_xml_node* node, const char* name, mm_mat3i& value,
                                      const mm_mat3i& default_value)
{
    serialize_components<int32_t>(node, name, value, default_value, mat3_names);
}

void mm_xml_document::serialize_rotation(mm_xml_node* node, mm_quat& value, const mm_quat& default_value)
{
    serialize_components<float>(node, "rot", value, default_value, vector_names);
}

void mm_xml_document::serialize_aabb3d(mm_xml_node* node, const char* name, mm_aabb& value,
                                       const mm_aabb& default_value)
{
    mm_xml_node* const child = child_node(node, name);
    mm_xml_node* const holder = child ? child : node; // the corners may also be direct children of the node
    serialize_vec3d(holder, "min", value.min, default_value.min);
    serialize_vec3d(holder, "max", value.max, default_value.max);
}
