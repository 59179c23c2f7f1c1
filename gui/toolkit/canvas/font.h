#pragma once

#include <hb.h>

#include <QColor>
#include <QPainterPath>
#include <array>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace torvale {

struct TextStyle;

// A font whose outlines are given in units of its em, downwards, and are filled like any path.
// Those that come with the program make text look the same on every machine.
class Font {
  public:
    using Layers = std::vector<std::pair<QPainterPath, QColor>>;

    explicit Font(hb_font_t* font);  // takes it over
    Font(const Font&) = delete;
    ~Font();

    // The fonts to look for a character in, the most fitting first.
    static const std::vector<Font*>& for_style(const TextStyle& style);
    static Font& emoji();

    bool has(char32_t character) const;
    const QPainterPath& outline(uint32_t glyph);
    const Layers& layers(uint32_t glyph);  // of a colour glyph, the lowest first

    hb_font_t* shaper() const { return font_; }
    double em() const { return em_; }
    double ascent() const { return ascent_; }
    double descent() const { return descent_; }

  private:
    hb_font_t* font_;
    double em_, ascent_, descent_;
    std::unordered_map<uint32_t, QPainterPath> outlines_;
    std::unordered_map<uint32_t, Layers> layers_;
};

struct FontFile {
    std::string path;
    unsigned index = 0;
};

class FontFamily {
  public:
    using Files = std::array<FontFile, 4>;  // from regular to bold
    explicit FontFamily(Files files) : files_(std::move(files)) {}
    const std::vector<Font*>& fonts(size_t step);

  private:
    const Files files_;
    std::array<std::vector<Font*>, 4> fonts_;
};

}  // namespace torvale
