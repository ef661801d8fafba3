/*
 * Turns texts such as "node.u3:X_Position" into an item, a field id and a level, and writes them
 * back as text. AN_param_from_string splits the text at its first colon, finds the item by name,
 * as a vertex or from the context, and then looks the field up in the kind of the item that it
 * resolves to. What is kept is the starting item with the level, not the item found above it:
 * AN_param_resolve walks up anew at each call, so a reading follows a node that got another
 * parent.
 */
#include "animation/expressions/parameters.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "nurbs/records.h"
#include "render/expressions/sdl_writer.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "scene/walks/named_nodes.h"
#include "universe/universe.h"

namespace {

/// Takes a letter and the number behind it off the text. False where they aren't there.
bool takeNumber(std::string_view& text, char letter, int& number) {
    if (text.empty() || text[0] != letter) return false;
    const auto [end, error] = std::from_chars(text.data() + 1, text.data() + text.size(), number);
    // std::from_chars takes a minus sign, so "u-3" has to be refused here. The text is shortened
    // only on success.
    if (error != std::errc() || number < 0) return false;
    text.remove_prefix(end - text.data());
    return true;
}

/// "u3" or "c2u3" of a curve, "u1v2" of a surface.
AI_Item findVertex(Dag_node* node, std::string_view text) {
    // Without a "c" the first curve is meant: "u3" is the same as "c1u3". Whatever is left behind
    // the numbers makes the text invalid.
    int curve = 1;
    int u = 0;
    int v = 0;
    if (text.starts_with('c') && (!takeNumber(text, 'c', curve) || curve < 1)) return {};
    if (!takeNumber(text, 'u', u)) return {};
    if (zq_surface* surface = DAG_get_zq_surface(node)) {
        if (curve != 1 || !takeNumber(text, 'v', v) || !text.empty()) return {};
        return {ITEM_SURFACE_CV, zq_cv_node(surface, u, v)};
    }
    zq_spline* spline = DAG_get_spline_n(node, curve);
    if (!spline || !text.empty()) return {};
    return {ITEM_CURVE_CV, zq_cv_node(spline, u)};
}

/// "tx", "XT", "t_x" and "x_translate" all mean X Translate; "px" is a vertex's X Position.
std::string shortened(int kind, const std::string& text) {
    std::string letters;
    // Three characters are enough for two letters with an underscore between them: "x_translate"
    // is cut to "x_t" and gives "XT".
    for (const char c : text.substr(0, 3))
        if (c != '_' && letters.size() < 2)
            letters += static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
    if (letters.size() < 2) return {};
    // Other kinds have no short forms. The empty set matches no letter, the result is empty, and
    // findField compares whole names.
    const char* changes = kind == ITEM_NODE                                  ? "TRS"
                          : kind == ITEM_CURVE_CV || kind == ITEM_SURFACE_CV ? "P"
                                                                             : "";
    // Both orders are tried: "TX" fails with T as the axis, then X and T give "X_T".
    for (const auto& [axis, change] : {std::pair(letters[0], letters[1]), std::pair(letters[1], letters[0])})
        if (std::strchr("XYZ", axis) && std::strchr(changes, change)) return {axis, '_', change};
    return {};
}

const AI_Field* findField(int kind, const std::string& text) {
    const AI_Kind* row = AI_kind(kind);
    if (!row) return nullptr;
    const std::string start = shortened(kind, text);
    for (const AI_Field& field : row->fields) {
        const std::string name = Ir_sdl_clean_name(field.name);
        // With a short form the first field that starts with it wins, and the rest of the text
        // isn't compared.
        if (start.empty() ? name == text : name.starts_with(start)) return &field;
    }
    return nullptr;
}

int levelOf(const std::string& place) {
    if (place == ".") return 0;
    if (place.starts_with('\\')) return AN_Param::kTopmost;
    // Pieces of two or more characters between backslashes count as one level each: "..\.." gives
    // 2, while the single point in ".\.." adds nothing.
    int levels = 0;
    for (size_t at = 0; at < place.size();) {
        const size_t end = std::min(place.find('\\', at), place.size());
        levels += end - at >= 2;
        at = end + 1;
    }
    return levels;
}

}  // namespace

AN_ParamStatus AN_param_from_string(const std::string& text, const AI_Item& context, AN_Param& param) {
    std::string item = text;
    // "X Translate" and "X_Translate" are the same from here on, and so are names of nodes.
    std::ranges::replace_if(
        item, [](char c) { return c == ' ' || c == '\t'; }, '_');
    const size_t colon = item.find(':');
    if (colon == std::string::npos || colon == 0) return AN_ParamStatus::NoItem;
    const std::string fieldText = item.substr(colon + 1);
    item.resize(colon);

    if (item[0] == '.' || item[0] == '\\') {
        if (!context) return AN_ParamStatus::NoContext;
        param = {context, 0, levelOf(item)};
    } else {
        // A node's name may hold points itself.
        Dag_node* node = DAG_find_spelt(item);
        param = {{ITEM_NODE, node}, 0, AN_Param::kAbsolute};
        // Only when the whole text names no node is it split, at the last point: "a.b.u3" is
        // vertex "u3" of node "a.b".
        if (const size_t point = item.rfind('.'); !node && point != std::string::npos) {
            node = DAG_find_spelt(item.substr(0, point));
            if (node) param.item = findVertex(node, std::string_view(item).substr(point + 1));
            if (node && !param.item) return AN_ParamStatus::NoVertex;
        }
        if (!node)
            return VO_lookupShaderName(item.c_str()) ? AN_ParamStatus::ShaderName : AN_ParamStatus::NoItem;
    }
    // The item above may be of another kind than the context, and its fields are the ones that
    // count.
    const AI_Item resolved = AN_param_resolve(param);
    const AI_Field* field = findField(resolved.kind, fieldText);
    if (!field) return AN_ParamStatus::NoField;
    param.field = field->id;
    return AN_ParamStatus::Found;
}

AI_Item AN_param_resolve(const AN_Param& param) {
    AI_Item item = param.item;
    if (param.level == AN_Param::kAbsolute) return item;
    // Beyond the top the walk just ends: five levels up from an item with two above it gives the
    // topmost.
    for (int level = 0; param.level == AN_Param::kTopmost || level < param.level; ++level) {
        const AI_Item above = AI_walk(item, AI_Way::Up);
        if (!above) break;
        item = above;
    }
    return item;
}

double AN_param_get_value(const AN_Param& param) {
    double value = 0;
    AI_read(AN_param_resolve(param), param.field, value);
    return value;
}

std::string AN_param_text(const AN_Param& param, bool relative) {
    const AI_Item item = AN_param_resolve(param);
    const AI_Field* field = AI_get_field(item.kind, param.field);
    // Nothing stands before this colon, so reading the text again gives NoItem.
    if (!field) return ":";
    std::string place = Ir_sdl_clean_name(AI_get_name(item));
    if (relative && param.level != AN_Param::kAbsolute) {
        place = param.level == 0 ? "." : param.level == AN_Param::kTopmost ? "\\" : "..";
        // Level 3 becomes "..\..\..", which levelOf counts as 3 again.
        for (int level = 1; level < param.level; ++level) place += "\\..";
    }
    return place + ":" + Ir_sdl_clean_name(field->name);
}
