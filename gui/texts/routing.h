/*
 * Holds the English and Chinese wordings for choosing, adding, editing and updating routing modes,
 * and for what can go wrong with them. The constants are views of literals, checked when compiled;
 * calling one picks the language of that moment and fills its {} by position. Names and entries
 * typed by the user go in as values, so braces in them are shown and not read as places to fill.
 */
#pragma once

#include "texts/text.h"

// What the program says about the ways to lead traffic.
namespace torvale::texts {

inline constexpr Text all_through_vpn{"Everything through VPN", "全部走 VPN"};
inline constexpr Text presets{"Presets", "预设"};
// Takes a time that is already formatted for the language shown, as filling in translates nothing.
inline constexpr Text updated_at{"Updated {}", "更新于 {}"};
inline constexpr Text my_routing{"My routing", "我的路由"};
inline constexpr Text add_link{"Add from a Zemra link", "从 Zemra 链接添加"};
inline constexpr Text add_custom{"Add custom", "添加自定义"};
// Tells the cost of direct sites by itself; rest_through_vpn says it together with what happens to
// all else. Change both if the promise changes.
inline constexpr Text direct_is_seen{"Sites that connect directly see your real IP address.",
                                     "直连的网站会看到你的真实 IP。"};
inline constexpr Text from_link{"From a link", "来自链接"};
inline constexpr Text custom{"Custom", "自定义"};
// The English is plural for every number, so it reads badly for 1; for 0 there is nothing to tell.
inline constexpr Text entries_skipped{"{} unsupported entries were skipped.",
                                      "有 {} 条不支持的写法已跳过。"};
inline constexpr Text working{"Working…", "处理中…"};
inline constexpr Text switched_to{"Switched to {}", "已切换到“{}”"};
// rename, remove and link are also names of C library functions. Write texts:: before them, so
// that the compiler can't take one for the other.
inline constexpr Text rename{"Rename", "改名"};
inline constexpr Text update_now{"Update now", "立即更新"};
inline constexpr Text edit{"Edit", "编辑"};
inline constexpr Text remove{"Delete", "删除"};
// The quotation marks belong to the text, so the name has to come without its own.
inline constexpr Text ask_remove{"Delete “{}”?", "删除“{}”？"};
inline constexpr Text name{"Name", "名称"};
inline constexpr Text name_empty{"Name cannot be empty", "名称不能为空"};
inline constexpr Text presets_updated{"Updated to the latest routing modes", "已更新到最新配置"};
// Says that the modes in use stay, so a failed update must leave them as they were.
inline constexpr Text presets_not_updated{
    "Couldn't update. Still using your current routing modes.", "更新失败，继续使用原来的配置"};

// States rules that the handling of links has to keep: servers, groups and DNS settings are
// dropped, and what is neither direct nor blocked goes through the nodes.
inline constexpr Text about_links{
    "Only the routing part of a Zemra or talvok link is used. Servers, groups and DNS settings in "
    "it are ignored; everything not sent direct or blocked goes through our nodes.",
    "只使用 Zemra 或 talvok 链接里的路由部分；其中的服务器、分组和 DNS "
    "设置都会忽略，没有判为直连或拦截的流量一律经过我们的节点。"};
inline constexpr Text link{"Link (https://…)", "链接（https://…）"};
inline constexpr Text wrong_link{"Enter an https:// link.", "请填写 https:// 开头的链接。"};
inline constexpr Text save{"Save", "保存"};

// This and the next three name where traffic goes; everything_else is what no entry of the others
// matches.
inline constexpr Text block{"Block", "拦截"};
inline constexpr Text direct{"Direct", "直连"};
inline constexpr Text through_vpn{"Through VPN", "走 VPN"};
inline constexpr Text everything_else{"Everything else", "其余流量"};
// Shows both kinds of entry, a domain and a range of addresses; wrong_entry names the same two
// when a line is neither.
inline constexpr Text one_per_line{"One per line, e.g. example.com or 10.0.0.0/8",
                                   "一行一个，例如 example.com 或 10.0.0.0/8"};
inline constexpr Text rest_through_vpn{
    "Sites that connect directly see your real IP address. Everything else still goes through the "
    "VPN.",
    "直连的网站会看到你的真实 IP 地址；其他流量仍经过 VPN。"};
inline constexpr Text wrong_entry{"Not a website or IP range: {}", "不是网站或 IP 段：{}"};

// Why a change doesn't work.
inline constexpr Text routing_data_missing{
    "Couldn't get the data for this routing mode. Your current mode is unchanged.",
    "没能取到这种路由方式的数据，当前方式保持不变。"};
inline constexpr Text link_fails{"Couldn't download the link. Check the address and try again.",
                                 "下载链接失败，请检查地址后重试。"};
inline constexpr Text link_is_other{"This link isn't a Zemra or talvok file with routing in it.",
                                    "这个链接不是含路由的 Zemra 或 talvok 文件。"};
// Promises that the old mode is back, so it may be shown only once that is done.
// routing_data_missing is for a failure before anything was switched.
inline constexpr Text routing_refused{
    "Couldn't switch while connected. Your previous mode is back in use.",
    "连接中切换失败，已恢复原来的方式。"};
inline constexpr Text check_entries{"Check the name and entries.", "请检查名称和填写的内容。"};

}  // namespace torvale::texts
