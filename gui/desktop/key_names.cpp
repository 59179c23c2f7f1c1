/*
 * Names a key by looking its code up in a table first and, failing that, computing the name from
 * the code's place in a run of letters, digits, function keys or number pad keys. What fits
 * neither is given as a hexadecimal number.
 */
#include "desktop/key_names.h"

#include <fmt/format.h>

#include <algorithm>
#include <string_view>
#include <utility>

namespace torvale {
namespace {

// The order is free, as the search goes through them all. No code here lies in a range that
// key_name computes. Names may repeat, as "Enter" does.
constexpr std::pair<uint32_t, std::string_view> kNames[] = {
    {0x70028, "Enter"},      {0x70029, "Esc"},
    {0x7002a, "Backspace"},  {0x7002b, "Tab"},
    {0x7002c, "Space"},      {0x7002d, "-"},
    {0x7002e, "="},          {0x7002f, "["},
    {0x70030, "]"},          {0x70031, "\\"},
    {0x70033, ";"},          {0x70034, "'"},
    {0x70035, "`"},          {0x70036, ","},
    {0x70037, "."},          {0x70038, "/"},
    {0x70039, "Caps Lock"},  {0x70046, "PrtSc"},
    {0x70047, "ScrLk"},      {0x70048, "Pause"},
    {0x70049, "Ins"},        {0x7004a, "Home"},
    {0x7004b, "PgUp"},       {0x7004c, "Del"},
    {0x7004d, "End"},        {0x7004e, "PgDn"},
    {0x7004f, "→"},          {0x70050, "←"},
    {0x70051, "↓"},          {0x70052, "↑"},
    {0x70053, "NumLk"},      {0x70054, "Num /"},
    {0x70055, "Num *"},      {0x70056, "Num -"},
    {0x70057, "Num +"},      {0x70058, "Enter"},
    {0x70063, "Num ."},      {0x70065, "Menu"},
    {0x70067, "Num ="},      {0x7007f, "Mute"},
    {0x70080, "Volume Up"},  {0x70081, "Volume Down"},
    {0xc00b5, "Next Track"}, {0xc00b6, "Previous Track"},
    {0xc00b7, "Stop"},       {0xc00cd, "Play/Pause"},
};

}  // namespace

std::string key_name(uint32_t usage) {
    const auto found =
        std::ranges::find(kNames, usage, &std::pair<uint32_t, std::string_view>::first);
    if (found != std::end(kNames)) return std::string(found->second);
    const auto in = [usage](uint32_t first, uint32_t last) {
        return usage >= first && usage <= last;
    };
    if (in(0x70004, 0x7001d)) return std::string(1, char('A' + usage - 0x70004));
    // Zero ends its row: 0x7001e gives 1, but 0x70027 gives 10, which the remainder makes 0. The
    // number pad below works alike.
    if (in(0x7001e, 0x70027)) return std::to_string((usage - 0x7001d) % 10);
    if (in(0x7003a, 0x70045)) return fmt::format("F{}", usage - 0x70039);
    if (in(0x70059, 0x70062)) return fmt::format("Num {}", (usage - 0x70058) % 10);
    // 0x70068 gives F13, 0x70073 gives F24.
    if (in(0x70068, 0x70073)) return fmt::format("F{}", usage - 0x70068 + 13);
    // 0x70032, for one, becomes "0x70032".
    return fmt::format("{:#x}", usage);
}

}  // namespace torvale
