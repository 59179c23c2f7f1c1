#include "toolkit/canvas/font.h"

#include <hb-ot.h>

#include <filesystem>
#include <stdexcept>

namespace torvale {
namespace {

hb_font_t* open_font(const std::string& file, unsigned index) {
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "fonts";
    hb_blob_t* blob = hb_blob_create_from_file_or_fail((folder / file).c_str());  // maps it
    if (!blob) throw std::runtime_error("missing font: " + (folder / file).string());
    hb_face_t* face = hb_face_create(blob, index);
    hb_font_t* font = hb_font_create(face);
    hb_face_destroy(face);
    hb_blob_destroy(blob);
    return font;
}

hb_draw_funcs_t* make_pen() {
    hb_draw_funcs_t* pen = hb_draw_funcs_create();
    const auto path = [](void* data) -> QPainterPath& { return *static_cast<QPainterPath*>(data); };
    static constexpr auto on = path;
    hb_draw_funcs_set_move_to_func(
        pen,
        [](hb_draw_funcs_t*, void* data, hb_draw_state_t*, float x, float y, void*) {
            on(data).moveTo(x, -y);
        },
        nullptr, nullptr);
    hb_draw_funcs_set_line_to_func(
        pen,
        [](hb_draw_funcs_t*, void* data, hb_draw_state_t*, float x, float y, void*) {
            on(data).lineTo(x, -y);
        },
        nullptr, nullptr);
    hb_draw_funcs_set_quadratic_to_func(
        pen,
        [](hb_draw_funcs_t*, void* data, hb_draw_state_t*, float x1, float y1, float x, float y,
           void*) { on(data).quadTo(x1, -y1, x, -y); },
        nullptr, nullptr);
    hb_draw_funcs_set_cubic_to_func(
        pen,
        [](hb_draw_funcs_t*, void* data, hb_draw_state_t*, float x1, float y1, float x2, float y2,
           float x, float y, void*) { on(data).cubicTo(x1, -y1, x2, -y2, x, -y); },
        nullptr, nullptr);
    hb_draw_funcs_set_close_path_func(
        pen, [](hb_draw_funcs_t*, void* data, hb_draw_state_t*, void*) { on(data).closeSubpath(); },
        nullptr, nullptr);
    return pen;
}

}  // namespace

Font::Font(const std::string& file, unsigned index) : font_(open_font(file, index)) {
    em_ = hb_face_get_upem(hb_font_get_face(font_));
    hb_font_extents_t extents{};
    hb_font_get_h_extents(font_, &extents);
    ascent_ = extents.ascender / em_;
    descent_ = -extents.descender / em_;
}

Font::~Font() {
    hb_font_destroy(font_);
}

const std::vector<Font*>& Font::for_weight(int weight) {
    constexpr unsigned kSimplifiedChinese = 2;
    // They live as long as the program, and are opened when a text first needs them.
    static auto& known = *new std::unordered_map<int, std::vector<Font*>>;
    const int step = weight < 450 ? 0 : weight < 550 ? 1 : weight < 650 ? 2 : 3;
    auto& fonts = known[step];
    if (fonts.empty()) {
        constexpr const char* kNames[] = {"Regular", "Medium", "SemiBold", "Bold"};
        const std::string name = kNames[step];
        fonts = {new Font("Inter-" + name + ".otf", 0),
                 new Font(step < 2 ? "NotoSansCJK-Regular.ttc" : "NotoSansCJK-Bold.ttc",
                          kSimplifiedChinese),
                 new Font(step < 2 ? "DejaVuSans.ttf" : "DejaVuSans-Bold.ttf", 0), &emoji()};
    }
    return fonts;
}

Font& Font::emoji() {
    static auto* font = new Font("Twemoji.ttf", 0);
    return *font;
}

bool Font::has(char32_t character) const {
    hb_codepoint_t glyph = 0;
    return hb_font_get_nominal_glyph(font_, character, &glyph);
}

const QPainterPath& Font::outline(uint32_t glyph) {
    auto [it, is_new] = outlines_.try_emplace(glyph);
    if (is_new) {
        static hb_draw_funcs_t* const pen = make_pen();
        QPainterPath path;
        hb_font_get_glyph_shape(font_, glyph, pen, &path);
        path.setFillRule(Qt::WindingFill);
        it->second = QTransform::fromScale(1 / em_, 1 / em_).map(path);
    }
    return it->second;
}

const Font::Layers& Font::layers(uint32_t glyph) {
    auto [it, is_new] = layers_.try_emplace(glyph);
    if (!is_new) return it->second;
    hb_face_t* face = hb_font_get_face(font_);
    unsigned count = hb_ot_color_glyph_get_layers(face, glyph, 0, nullptr, nullptr);
    std::vector<hb_ot_color_layer_t> layers(count);
    hb_ot_color_glyph_get_layers(face, glyph, 0, &count, layers.data());
    for (const auto& layer : layers) {
        hb_color_t color = 0;
        unsigned one = 1;
        hb_ot_color_palette_get_colors(face, 0, layer.color_index, &one, &color);
        it->second.emplace_back(outline(layer.glyph),
                                QColor(hb_color_get_red(color), hb_color_get_green(color),
                                       hb_color_get_blue(color), hb_color_get_alpha(color)));
    }
    return it->second;
}

}  // namespace torvale
