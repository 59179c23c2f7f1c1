/*
 * Finds the fonts for a text style and turns their glyphs into outlines for Qt. Font::for_style
 * gives a list for the weight: the program's own fonts, with one of the machine in front if the
 * style has a family. HarfBuzz reads the files, and fontconfig finds those of the machine. Lists,
 * families and outlines are made when first asked for and then kept in tables without a lock, so
 * calls have to come from one thread at a time.
 */
#include "toolkit/canvas/font.h"

#include <fontconfig/fontconfig.h>
#include <hb-ot.h>

#include <array>
#include <filesystem>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>

#include "texts/text.h"
#include "toolkit/canvas/text.h"

namespace torvale {
namespace {

// Null: there's no such file.
hb_font_t* open_font(const std::string& file, unsigned index) {
    hb_blob_t* blob = hb_blob_create_from_file_or_fail(file.c_str());  // maps it
    if (!blob) return nullptr;
    hb_face_t* face = hb_face_create(blob, index);
    hb_font_t* font = hb_font_create(face);
    // The font holds on to the face, and the face to the blob, so these references can go. The
    // font is the caller's to destroy.
    hb_face_destroy(face);
    hb_blob_destroy(blob);
    return font;
}

// They live as long as the program, and are opened when a text first needs them.
Font* own_font(const std::string& name, unsigned index = 0) {
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "fonts";
    hb_font_t* font = open_font(folder / name, index);
    if (!font) throw std::runtime_error("missing font: " + (folder / name).string());
    return new Font(font);
}

// A step is an index here, in kNames and in a family's files, so their order has to agree.
constexpr int kWeights[] = {400, 500, 600, 700};

size_t step_of(int weight) {
    // The nearest weight, and between two the heavier: 549 is step 1, 550 step 2.
    return weight < 450 ? 0 : weight < 550 ? 1 : weight < 650 ? 2 : 3;
}

const std::vector<Font*>& own_fonts(size_t step) {
    static auto& known = *new std::array<std::vector<Font*>, std::size(kWeights)>;
    auto& fonts = known[step];
    if (fonts.empty()) {
        constexpr const char* kNames[] = {"Regular", "Medium", "SemiBold", "Bold"};
        const std::string name = kNames[step];
        // The second and third fonts come in two weights: steps 0 and 1 take the regular one, 2
        // and 3 the bold. han_forms is read when a step is first opened, so a later change has no
        // effect on that list.
        fonts = {own_font("Inter-" + name + ".otf"),
                 own_font(step < 2 ? "NotoSansCJK-Regular.ttc" : "NotoSansCJK-Bold.ttc",
                          unsigned(han_forms)),  // in that order
                 own_font(step < 2 ? "DejaVuSans.ttf" : "DejaVuSans-Bold.ttf"), &Font::emoji()};
    }
    return fonts;
}

hb_draw_funcs_t* make_pen() {
    // Heights grow upwards in a font and downwards in Qt, so each y is turned around. The data is
    // the path that Font::outline hands over.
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

// The machine's upright font of this family whose weight is nearest.
std::optional<FontFile> find_file(FcConfig* fonts, const std::string& family, int weight) {
    FcPattern* wanted = FcPatternBuild(nullptr, FC_FAMILY, FcTypeString, family.c_str(), FC_WEIGHT,
                                       FcTypeDouble, FcWeightFromOpenTypeDouble(weight), FC_SLANT,
                                       FcTypeInteger, FC_SLANT_ROMAN, FC_WIDTH, FcTypeInteger,
                                       FC_WIDTH_NORMAL, FC_OUTLINE, FcTypeBool, FcTrue, nullptr);
    FcResult result{};
    FcPattern* found = FcFontMatch(fonts, wanted, &result);  // perhaps of another family
    FcPatternDestroy(wanted);
    if (!found) return {};
    const auto named = reinterpret_cast<const FcChar8*>(family.c_str());
    FcChar8 *name = nullptr, *path = nullptr;
    bool is_it = false;
    // A font can have several family names, and one that matches is enough.
    for (int i = 0; FcPatternGetString(found, FC_FAMILY, i, &name) == FcResultMatch; ++i)
        is_it |= FcStrCmpIgnoreCase(name, named) == 0;
    FcBool has_outlines = FcFalse;
    FcPatternGetBool(found, FC_OUTLINE, 0, &has_outlines);
    int index = 0;  // the upper half names a variant of the font
    FcPatternGetInteger(found, FC_INDEX, 0, &index);
    std::optional<FontFile> file;
    // The path belongs to the pattern, so it's taken before that is destroyed. The mask keeps the
    // lower half of the index: 0x20001 becomes 1.
    if (is_it && has_outlines && FcPatternGetString(found, FC_FILE, 0, &path) == FcResultMatch)
        file = {reinterpret_cast<const char*>(path), unsigned(index) & 0xFFFF};
    FcPatternDestroy(found);
    return file;
}

std::unique_ptr<FontFamily> open_family(const std::string& name) {
    const std::unique_ptr<FcConfig, decltype(&FcConfigDestroy)> fonts(FcInitLoadConfigAndFonts(),
                                                                      FcConfigDestroy);
    if (!fonts) return nullptr;
    FontFamily::Files files;
    // Each weight has to be found, or the whole family counts as missing.
    for (size_t step = 0; step < files.size(); ++step)
        if (auto file = find_file(fonts.get(), name, kWeights[step]))
            files[step] = std::move(*file);
        else
            return nullptr;
    return std::make_unique<FontFamily>(std::move(files));
}

}  // namespace

FontFamily* find_font_family(const std::string& name) {
    static auto& known = *new std::map<std::string, std::unique_ptr<FontFamily>>;
    // A new name starts as null and stays so if nothing is found, so a missing family isn't
    // searched for again.
    const auto [it, is_new] = known.try_emplace(name);
    if (is_new && !name.empty()) it->second = open_family(name);
    return it->second.get();
}

const std::vector<Font*>& FontFamily::fonts(size_t step) {
    auto& fonts = fonts_[step];
    if (fonts.empty()) {
        // The program's own fonts come after the family's. If its file can't be opened, they are
        // the whole list, and it isn't tried again.
        fonts = own_fonts(step);
        if (hb_font_t* font = open_font(files_[step].path, files_[step].index)) {
            // A variable font can have many weights in one file, so the wanted one is set on the
            // font.
            const hb_variation_t weight{HB_TAG('w', 'g', 'h', 't'), float(kWeights[step])};
            hb_font_set_variations(font, &weight, 1);  // where it has that axis
            fonts.insert(fonts.begin(), new Font(font));
        }
    }
    return fonts;
}

Font::Font(hb_font_t* font) : font_(font) {
    em_ = hb_face_get_upem(hb_font_get_face(font_));
    hb_font_extents_t extents{};
    hb_font_get_h_extents(font_, &extents);
    // Below the baseline HarfBuzz counts negative, so the sign is turned. With 1000 units to an
    // em, 950 and -250 become 0.95 and 0.25.
    ascent_ = extents.ascender / em_;
    descent_ = -extents.descender / em_;
}

Font::~Font() {
    hb_font_destroy(font_);
}

const std::vector<Font*>& Font::for_style(const TextStyle& style) {
    const size_t step = step_of(style.weight);
    return style.family ? style.family->fonts(step) : own_fonts(step);
}

Font& Font::emoji() {
    static Font* const font = own_font("Twemoji.ttf");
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
        // Where contours overlap, the glyph stays filled, which Qt's default rule could leave
        // empty.
        path.setFillRule(Qt::WindingFill);
        // Kept at a size of one em, so that one outline serves for each size of text.
        it->second = QTransform::fromScale(1 / em_, 1 / em_).map(path);
    }
    return it->second;
}

const Font::Layers& Font::layers(uint32_t glyph) {
    auto [it, is_new] = layers_.try_emplace(glyph);
    if (!is_new) return it->second;
    hb_face_t* face = hb_font_get_face(font_);
    // The first call only counts the layers, the second fills them in. A glyph without any gets an
    // empty list, which is kept too.
    unsigned count = hb_ot_color_glyph_get_layers(face, glyph, 0, nullptr, nullptr);
    std::vector<hb_ot_color_layer_t> layers(count);
    hb_ot_color_glyph_get_layers(face, glyph, 0, &count, layers.data());
    for (const auto& layer : layers) {
        hb_color_t color = 0;
        unsigned one = 1;
        hb_ot_color_palette_get_colors(face, 0, layer.color_index, &one, &color);
        // A layer is a glyph of its own in one colour of the first palette, so its outline comes
        // from the same table as the others.
        it->second.emplace_back(outline(layer.glyph),
                                QColor(hb_color_get_red(color), hb_color_get_green(color),
                                       hb_color_get_blue(color), hb_color_get_alpha(color)));
    }
    return it->second;
}

}  // namespace torvale
