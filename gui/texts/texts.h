#pragma once

#include "texts/text.h"

// All that the program says, by where it says it.
namespace torvale::texts {

// Buttons, and what screen readers call things.
inline constexpr Text tip{"Tip", "提示"};
inline constexpr Text confirm{"Confirm", "确定"};
inline constexpr Text cancel{"Cancel", "取消"};
inline constexpr Text select{"Select", "选中"};
inline constexpr Text back{"Back", "返回"};
inline constexpr Text more{"More", "更多"};
inline constexpr Text hide_password{"Hide password", "隐藏密码"};
inline constexpr Text show_password{"Show password", "显示密码"};
inline constexpr Text submit{"Submit", "提交"};
inline constexpr Text dialog{"Dialog", "对话框"};
inline constexpr Text close{"Close", "关闭"};
inline constexpr Text show_more{"Expand", "展开"};
inline constexpr Text show_less{"Collapse", "收起"};
inline constexpr Text copy{"Copy", "复制"};
inline constexpr Text paste{"Paste", "粘贴"};
inline constexpr Text cut{"Cut", "剪切"};
inline constexpr Text select_all{"Select all", "全选"};

// Why one of the core's services doesn't run.
inline constexpr Text address_in_use{"The address is already in use.", "地址已被占用。"};
inline constexpr Text address_not_available{"This address isn't available on this computer.",
                                            "本机没有这个地址。"};
inline constexpr Text permission_denied{"Permission denied.", "没有权限。"};

// What went wrong with the core.
inline constexpr Text core_not_running{
    "The connection service isn't running yet. Try again in a moment.",
    "连接服务还没启动，请稍后再试。"};
inline constexpr Text core_failed{"The connection service didn't start. Try again.",
                                  "连接服务没能启动，请重试。"};
inline constexpr Text core_stopped{"The connection service stopped unexpectedly.",
                                   "连接服务意外停止了。"};
inline constexpr Text no_permission{
    "Administrator permission wasn't granted, so quillmont can't route this computer's traffic "
    "this time.",
    "没有获得管理员授权，这次无法接管电脑的网络。"};
inline constexpr Text insecure_helper_folder{
    "The folder the helper is copied to ({}) can be changed by other accounts, so the helper "
    "service can't be registered. Check the folder's permissions and try again.",
    "辅助服务的副本目录（{}）可被其他账号修改，无法注册辅助服务。请检查该目录的权限后重试。"};
inline constexpr Text no_helper{
    "The helper service isn't available, so quillmont can't route this computer's traffic. "
    "Reinstall quillmont to fix it.",
    "辅助服务不可用，无法接管电脑的网络。请重新安装 quillmont。"};
inline constexpr Text something_wrong{"Something went wrong. Try again later.",
                                      "出了点问题，请稍后再试。"};

// When the program starts, and what its window has.
inline constexpr Text clear_data{"Clear data", "清除数据"};
inline constexpr Text error_details{"Error details", "错误详情"};
inline constexpr Text startup_failed{"Startup failed", "启动失败"};
inline constexpr Text startup_explained{
    "quillmont ran into an error while starting and can't continue. Copy the details to report the "
    "problem. If it keeps happening, clearing the data usually lets the app start again.",
    "quillmont "
    "启动时出错，无法继续运行。可以复制错误详情用于反馈；如果问题反复出现，清除数据后通常可以重新启"
    "动。"};
inline constexpr Text exit{"Exit", "退出"};
inline constexpr Text copied{"Copied successfully", "复制成功"};
inline constexpr Text clear_warning{
    "This deletes all settings and local data, then closes the app. Open it again to start fresh.",
    "将删除所有设置和本地数据，随后关闭应用。重新打开即可从头开始。"};
inline constexpr Text clear_failed{"Couldn't clear the data: {}", "清除数据失败：{}"};
inline constexpr Text exit_full_screen{"Exit full screen", "退出全屏"};
inline constexpr Text restore_down{"Restore down", "向下还原"};
inline constexpr Text maximize{"Maximize", "最大化"};
inline constexpr Text unpin_window{"Unpin window", "取消置顶"};
inline constexpr Text pin_window{"Pin window", "窗口置顶"};
inline constexpr Text minimize{"Minimize", "最小化"};
inline constexpr Text core_starting{"Starting the connection service…", "正在启动连接服务…"};
inline constexpr Text core_running{"The connection service is running.", "连接服务正在运行。"};
inline constexpr Text try_again{"Try again", "重试"};
inline constexpr Text show{"Show", "显示"};

}  // namespace torvale::texts
