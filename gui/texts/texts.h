/*
 * Gives the English and Chinese wordings for common buttons, failures of the connection service,
 * start-up, the window, states of the connection, nodes, data, settings and updates. The constants
 * hold views of string literals and are checked when compiled, so they need no set-up at run time.
 * A call picks the wording by the current language and returns a string of its own, which stays as
 * it is when the language changes; whoever shows it has to call again then. Too few values for the
 * {} make the call throw.
 */
#pragma once

#include "texts/text.h"

// All that the program says, by where it says it.
namespace torvale::texts {

// Buttons, and what screen readers call things.
inline constexpr Text tip{"Tip", "提示"};
inline constexpr Text confirm{"Confirm", "确定"};
inline constexpr Text cancel{"Cancel", "取消"};
inline constexpr Text back{"Back", "返回"};
inline constexpr Text more{"More", "更多"};
// This and show_password name what a press will do, not what is so now: this one belongs to a
// password that can be read.
inline constexpr Text hide_password{"Hide password", "隐藏密码"};
inline constexpr Text show_password{"Show password", "显示密码"};
inline constexpr Text submit{"Submit", "提交"};
// close, and further down exit and connect, are also names of system functions. The namespace
// keeps them apart, so write texts:: before them rather than opening it with using.
inline constexpr Text close{"Close", "关闭"};
inline constexpr Text show_more{"Expand", "展开"};
inline constexpr Text show_less{"Collapse", "收起"};
inline constexpr Text copy{"Copy", "复制"};
inline constexpr Text paste{"Paste", "粘贴"};
inline constexpr Text cut{"Cut", "剪切"};
inline constexpr Text select_all{"Select all", "全选"};

// What went wrong with the core.
inline constexpr Text core_failed{"The connection service didn't start. Try again.",
                                  "连接服务没能启动，请重试。"};
inline constexpr Text disk_full{"There is no space left on the disk.", "磁盘空间不足。"};
// Takes the folder, then the cause. Both languages are filled in the same order, and only the
// number of {} is compared, so a translation that turned the two round would compile and show them
// in the wrong places.
inline constexpr Text folder_closed{"quillmont can't write to its folder {}: {}",
                                    "quillmont 无法写入它的文件夹 {}：{}"};
inline constexpr Text start_anew{
    "A new version of quillmont is installed. Close this one, then open quillmont again.",
    "quillmont 已更新。请退出后重新打开。"};
// For a service that hasn't started yet, where waiting helps; core_failed is for a start that went
// wrong, core_lost for an end after it ran.
inline constexpr Text core_not_running{
    "The connection service isn't running yet. Try again in a moment.",
    "连接服务还没启动，请稍后再试。"};
inline constexpr Text core_lost{"The connection service stopped unexpectedly.",
                                "连接服务意外停止了。"};
// The detail stands on a line of its own after the advice. It isn't translated here, and an empty
// one would leave an empty last line.
inline constexpr Text device_failed{
    "quillmont couldn't route this computer's traffic. Restart quillmont, then connect again.\n{}",
    "无法接管电脑的网络。请重新打开 quillmont 后再连接。\n{}"};
inline constexpr Text address_in_use{"The address is already in use.", "地址已被占用。"};
inline constexpr Text address_not_available{"This address isn't available on this computer.",
                                            "本机没有这个地址。"};
inline constexpr Text permission_denied{"Permission denied.", "没有权限。"};
// Another VPN is in the way, so trying again doesn't help until it ends; device_failed advises a
// restart instead.
inline constexpr Text device_passed_by{"Another VPN carries this computer's traffic. End it first.",
                                       "这台电脑的流量正由另一个 VPN 传输，请先关闭它。"};
// Speaks of this time only, since the permission can be asked for again with the next connection.
inline constexpr Text no_permission{
    "Administrator permission wasn't granted, so quillmont can't route this computer's traffic "
    "this time.",
    "没有获得管理员授权，这次无法接管电脑的网络。"};
// The folder stands in brackets within the sentence, so its value should be a bare path without a
// line break or full stop.
inline constexpr Text insecure_helper_folder{
    "The folder the helper is copied to ({}) can be changed by other accounts, so the helper "
    "service can't be registered. Check the folder's permissions and try again.",
    "辅助服务的副本目录（{}）可被其他账号修改，无法注册辅助服务。请检查该目录的权限后重试。"};
// The service is missing or can't be used, which only a new installation mends;
// helper_not_installed tells of an installation that was tried and failed, with the cause as its
// value.
inline constexpr Text no_helper{
    "The helper service isn't available, so quillmont can't route this computer's traffic. "
    "Reinstall quillmont to fix it.",
    "辅助服务不可用，无法接管电脑的网络。请重新安装 quillmont。"};
inline constexpr Text helper_not_installed{
    "The helper service couldn't be installed, so quillmont can't route this computer's "
    "traffic.\n{}",
    "辅助服务安装失败，无法接管电脑的网络。\n{}"};
// Tells of a takeover that has happened, while takes_helper warns of one to come. Both begin with
// the other person's name as their only value, so that must not be empty.
inline constexpr Text helper_taken{
    "{} uses quillmont on this computer now, and it works for one person at a time. To take over, "
    "connect again.",
    "{} 正在这台电脑上使用 quillmont，同一时间只能有一个人使用。重新连接即可接管。"};
inline constexpr Text takes_helper{
    "{} uses quillmont on this computer, too. If they are connected, going on disconnects them.",
    "{} 也在这台电脑上使用 quillmont；如果对方已连接，继续会断开其连接。"};
// Tells where the password is typed: in a window or terminal of the system, not in one of the
// program's own.
inline constexpr Text password_needed{
    "Allow it with an administrator's password, in the window or terminal that asks for it.",
    "请在弹出的窗口或终端里输入管理员密码。"};
inline constexpr Text no_browser{
    "No browser could be opened. Install one, and the package xdg-utils, then try again.",
    "无法打开浏览器。请安装浏览器和软件包 xdg-utils，然后重试。"};
inline constexpr Text something_wrong{"Something went wrong. Try again later.",
                                      "出了点问题，请稍后再试。"};

// When the program starts, and what its window has.
inline constexpr Text clear_data{"Clear data", "清除数据"};
inline constexpr Text error_details{"Error details", "错误详情"};
inline constexpr Text startup_failed{"Startup failed", "启动失败"};
// The literals are joined as they stand, without a space between them. English pieces therefore
// end in one, and the last Chinese word is split over two pieces and becomes whole again.
inline constexpr Text startup_explained{
    "quillmont ran into an error while starting and can't continue. Copy the details to report the "
    "problem. If it keeps happening, clearing the data usually lets the app start again.",
    "quillmont "
    "启动时出错，无法继续运行。可以复制错误详情用于反馈；如果问题反复出现，清除数据后通常可以重新启"
    "动。"};
// Other than startup_explained this doesn't suggest clearing the data, which wouldn't help when
// nothing can be saved.
inline constexpr Text disk_takes_nothing{
    "quillmont can't start, as nothing can be saved on the disk with your home folder. Solve that, "
    "then open it again.",
    "主目录所在的磁盘无法写入，quillmont 无法启动。解决后请重新打开。"};
inline constexpr Text exit{"Exit", "退出"};
inline constexpr Text copied{"Copied successfully", "复制成功"};
// Names both effects, deleting and closing, so the program has to exit after clearing. To be shown
// before anything is deleted, as it can't be undone.
inline constexpr Text clear_warning{
    "This deletes all settings and local data, then closes the app. Open it again to start fresh.",
    "将删除所有设置和本地数据，随后关闭应用。重新打开即可从头开始。"};
// A question, so the damaged settings have to stay until it is answered.
inline constexpr Text settings_damaged{
    "Your saved settings are damaged. Clear them and start over?",
    "保存的设置已损坏，要清除后重新开始吗？"};
inline constexpr Text clear_failed{"Couldn't clear the data: {}", "清除数据失败：{}"};
inline constexpr Text exit_full_screen{"Exit full screen", "退出全屏"};
inline constexpr Text restore_down{"Restore down", "向下还原"};
inline constexpr Text maximize{"Maximize", "最大化"};
// Like maximize and restore_down, these come in pairs named by what a press does: a pinned window
// offers this one.
inline constexpr Text unpin_window{"Unpin window", "取消置顶"};
inline constexpr Text pin_window{"Pin window", "窗口置顶"};
inline constexpr Text minimize{"Minimize", "最小化"};
inline constexpr Text show{"Show", "显示"};
inline constexpr Text connect{"Connect", "连接"};
inline constexpr Text disconnect{"Disconnect", "断开"};
// The big button, and what is said below it.
inline constexpr Text not_connected{"Not connected", "未连接"};
// Steps under way, here and below, end in the single character “…”; states that last, such as
// connected and awaits_network, have none.
inline constexpr Text connecting{"Connecting…", "正在连接…"};
inline constexpr Text reconnecting{"Reconnecting…", "正在重新连接…"};
inline constexpr Text connected{"Connected", "已连接"};
inline constexpr Text disconnecting{"Disconnecting…", "正在断开…"};
inline constexpr Text awaits_network{"Waiting for network", "等待网络"};
inline constexpr Text getting_nodes{"Getting nodes…", "正在获取节点…"};
// Only states the fact; what to do about it is said by try_later and retry.
inline constexpr Text no_nodes{"No node is available right now", "暂时没有可用的节点"};
inline constexpr Text try_later{"Try again later.", "请稍后再试。"};
inline constexpr Text retry{"Retry", "重试"};
// Asks for a new connection because the old one belonged to the account before.
inline constexpr Text account_changed{"Your account changed. Connect again.",
                                      "账号已切换，请重新连接。"};

// Why there is no connection, and what to do about it.
inline constexpr Text no_such_node{"This node is no longer available. Choose another one.",
                                   "这个节点已不可用，请换一个。"};
inline constexpr Text no_device{
    "This phone or computer isn't ready to connect yet. Check your account in Settings.",
    "本机还没准备好连接，请在设置里查看账号状态。"};
// The node answered and said no. node_unreachable is for no answer at all, and so it sends the
// user to his network first.
inline constexpr Text node_rejects{"The node refused the connection. Try again later.",
                                   "节点拒绝了连接，请稍后再试。"};
inline constexpr Text node_unreachable{
    "Can't reach the node. Check your network or choose another node.",
    "连不上节点，请检查网络或换一个节点。"};
// For a permission that can be asked for again. nobody_asks is for a desktop with nothing that
// could ask, where connecting again changes nothing until the packages are installed.
inline constexpr Text rights_needed{
    "Administrator permission is needed to route this computer's traffic. Connect again and allow "
    "it.",
    "需要管理员授权才能接管电脑的网络。请重新连接，并在弹出的窗口里允许。"};
inline constexpr Text nobody_asks{
    "Routing this computer's traffic takes administrator permission, but nothing here can ask for "
    "it. Install the package pkexec and a polkit authentication agent, then connect again.",
    "接管电脑的网络需要管理员授权，但这台电脑无法弹出授权窗口。请安装 pkexec 和 polkit "
    "认证代理，然后重新连接。"};
// Explains why the VPN is off though the user didn't turn it off: without its nodes, traffic might
// have gone past it unnoticed.
inline constexpr Text not_resumed{
    "Couldn't load your nodes after reopening, so the VPN was turned off to keep your traffic from "
    "bypassing it. Check your network and connect again.",
    "重新打开时没能取到节点信息，为免流量不经节点，已关闭 VPN。请检查网络后重新连接。"};
// Offers two ways out, updating the data or switching modes, as the chosen mode can't work without
// its data.
inline constexpr Text routing_missing{
    "The data for the current routing mode is missing. Update it or switch modes.",
    "当前路由方式的数据缺失，请更新或换一种方式。"};
inline constexpr Text update_first{"Update to the new version first.", "请先升级到新版本。"};
// Three cases to keep apart: this is for having none, vip_debt for having used more than there
// was, and all_data_used for free and VIP data both gone, where waiting for the reset helps as
// well.
inline constexpr Text no_vip_data{"You have no VIP data. VIP nodes need VIP data.",
                                  "你没有 VIP 流量，VIP 节点需要 VIP 流量才能使用。"};
inline constexpr Text vip_debt{
    "You used more VIP data than you had. New VIP data will cover it first.",
    "你多用了 VIP 流量，新获得的 VIP 流量会先抵扣。"};
// The value is the time of the reset, put in as given: 09:00 gives “Free data resets at 09:00.” It
// has to be in the user's time zone already.
inline constexpr Text all_data_used{
    "Today's free data and your VIP data are used up. Free data resets at {}.",
    "今天的免费流量和 VIP 流量都已用完，免费流量 {} 刷新。"};
inline constexpr Text node_unusable{"This node isn't available right now.",
                                    "这个节点暂时不能使用。"};
inline constexpr Text too_many_devices{"Too many phones and computers signed in",
                                       "登录的手机和电脑太多"};
inline constexpr Text get_vip_data{"Get VIP data", "获取 VIP 流量"};
inline constexpr Text download{"Download", "去下载"};

// The nodes.
inline constexpr Text choose_node{"Choose a node", "选择节点"};
inline constexpr Text free_nodes{"Free nodes", "免费节点"};
inline constexpr Text vip_nodes{"VIP nodes", "VIP 节点"};
// idle, busy and very_busy are steps of load in rising order.
inline constexpr Text idle{"Idle", "空闲"};
inline constexpr Text busy{"Busy", "较忙"};
inline constexpr Text very_busy{"Very busy", "繁忙"};
inline constexpr Text testing{"Testing…", "测速中…"};
inline constexpr Text selected{"Selected", "已选中"};
// Kept apart from failed: here no answer came in time, there the test itself didn't work.
inline constexpr Text timed_out{"Timed out", "超时"};
inline constexpr Text failed{"Failed", "失败"};
inline constexpr Text refresh{"Refresh", "刷新"};

// The other places of the program.
inline constexpr Text home{"Home", "首页"};
inline constexpr Text routing{"Routing", "路由方式"};
inline constexpr Text remaining_data{"Remaining data", "剩余流量"};
inline constexpr Text just_updated{"Just updated", "刚刚更新"};
// For a refresh asked for again too early; refresh_failed is for one that was tried, so only that
// one mentions the network.
inline constexpr Text too_soon{"Too soon. Try again in a few seconds.", "刷新太频繁，请稍后再试。"};
inline constexpr Text refresh_failed{"Couldn't refresh. Check your network.",
                                     "刷新失败，请检查网络。"};
inline constexpr Text free_data{"Free data", "免费流量"};
inline constexpr Text vip_data{"VIP data", "VIP 流量"};
inline constexpr Text vip_paused{"VIP nodes are paused", "VIP 节点已暂停"};
// The value needs its unit and no minus: “1.5 MB” gives “You used 1.5 MB more VIP data than you
// had.” format_bytes keeps a minus, so a debt held as a negative number must be negated before.
inline constexpr Text why_vip_paused{
    "You used {} more VIP data than you had. New VIP data will cover it first; until then, VIP "
    "nodes are paused.",
    "你多用了 {} VIP 流量。新获得的 VIP 流量会先抵扣，在此之前 VIP 节点暂停使用。"};
inline constexpr Text using_vip{"Now using VIP data", "正在使用 VIP 流量"};
// The change costs the user VIP data on a node that was free until now, so the text gives the
// cause and, as its value, the time when it ends.
inline constexpr Text why_using_vip{
    "Today's free data is used up (it resets at {}), so this free node now uses your VIP data.",
    "今天的免费流量已用完（{} 刷新），这个免费节点现在使用你的 VIP 流量。"};
inline constexpr Text got_it{"Got it", "知道了"};
inline constexpr Text settings{"Settings", "设置"};
inline constexpr Text account{"Account", "账号"};
inline constexpr Text dashboard{"Dashboard", "用户中心"};
inline constexpr Text log_out{"Log out", "退出登录"};
// Warns that the connection ends, so logging out has to disconnect, too.
inline constexpr Text ask_log_out{
    "Log out of this account? You will be disconnected and need to log in again to connect.",
    "退出这个账号？退出后会断开连接，需要重新登录才能连接。"};
inline constexpr Text general{"General", "常规"};
// From here on this hides the cell torvale::language within the namespace; code in it has to write
// the full name to get the current language. The calls of Text aren't affected, as they were bound
// where the class is defined.
inline constexpr Text language{"Language", "语言"};
inline constexpr Text theme{"Theme", "主题"};
inline constexpr Text follow_system{"Follow system", "跟随系统"};
inline constexpr Text light{"Light", "浅色"};
inline constexpr Text dark{"Dark", "深色"};
inline constexpr Text launch_at_startup{"Launch at startup", "开机自启"};
inline constexpr Text check_for_updates{"Check for updates", "检查更新"};
// Reads like checking_puzzle in English but not in Chinese, so the two can't be merged.
inline constexpr Text checking{"Checking…", "正在检查…"};
inline constexpr Text up_to_date{"You're up to date", "已是最新版本"};
inline constexpr Text check_failed{"Couldn't check. Try again later.", "检查失败，请稍后再试"};
inline constexpr Text about{"About", "关于"};
inline constexpr Text has_new_version{"New version", "有新版本"};
// The value is the bare version, such as 1.2, as the words before it are in the text.
// has_new_version is for places without a number.
inline constexpr Text new_version{"New version {}", "新版本 {}"};
inline constexpr Text update_available{"New version {} available", "发现新版本 {}"};
// Leaves no choice but the download, so later doesn't fit beside it; that belongs to
// update_available.
inline constexpr Text update_required{
    "This version is no longer supported. Download the new version to continue.",
    "当前版本已停止使用，请下载新版本。"};
inline constexpr Text later{"Later", "以后再说"};
inline constexpr Text licenses{"Licenses", "许可证"};

}  // namespace torvale::texts
