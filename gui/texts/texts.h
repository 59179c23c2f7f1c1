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

}  // namespace torvale::texts
