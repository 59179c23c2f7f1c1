/*
 * Holds two ready routing presets as JSON and turns them into RoutingPresets with the same reader
 * that takes the service's answer. RoutingChoice falls back on them when its stored file gives it
 * no presets, so there is something to choose from before the first refresh.
 */
#include "json/json.h"
#include "routing/profile.h"

namespace torvale {
namespace {

constexpr std::string_view kPresets = R"({"items": [
    {"code": "china-direct", "name_en": "Sites in China direct", "name_zh": "国内网站直连", "rules": [
        "DOMAIN-SUFFIX,cn,DIRECT",
        "DOMAIN-SUFFIX,163.com,DIRECT", "DOMAIN-SUFFIX,126.net,DIRECT",
        "DOMAIN-SUFFIX,alicdn.com,DIRECT", "DOMAIN-SUFFIX,alipay.com,DIRECT",
        "DOMAIN-SUFFIX,aliyun.com,DIRECT", "DOMAIN-SUFFIX,amap.com,DIRECT",
        "DOMAIN-SUFFIX,baidu.com,DIRECT", "DOMAIN-SUFFIX,bdstatic.com,DIRECT",
        "DOMAIN-SUFFIX,bilibili.com,DIRECT", "DOMAIN-SUFFIX,bilivideo.com,DIRECT",
        "DOMAIN-SUFFIX,ctrip.com,DIRECT", "DOMAIN-SUFFIX,dianping.com,DIRECT",
        "DOMAIN-SUFFIX,douban.com,DIRECT", "DOMAIN-SUFFIX,douyin.com,DIRECT",
        "DOMAIN-SUFFIX,gtimg.com,DIRECT", "DOMAIN-SUFFIX,hdslb.com,DIRECT",
        "DOMAIN-SUFFIX,huawei.com,DIRECT", "DOMAIN-SUFFIX,iqiyi.com,DIRECT",
        "DOMAIN-SUFFIX,jd.com,DIRECT", "DOMAIN-SUFFIX,kuaishou.com,DIRECT",
        "DOMAIN-SUFFIX,meituan.com,DIRECT", "DOMAIN-SUFFIX,mi.com,DIRECT",
        "DOMAIN-SUFFIX,netease.com,DIRECT", "DOMAIN-SUFFIX,pinduoduo.com,DIRECT",
        "DOMAIN-SUFFIX,qq.com,DIRECT", "DOMAIN-SUFFIX,sohu.com,DIRECT",
        "DOMAIN-SUFFIX,taobao.com,DIRECT", "DOMAIN-SUFFIX,tmall.com,DIRECT",
        "DOMAIN-SUFFIX,weibo.com,DIRECT", "DOMAIN-SUFFIX,xiaohongshu.com,DIRECT",
        "DOMAIN-SUFFIX,youku.com,DIRECT", "DOMAIN-SUFFIX,zhihu.com,DIRECT",
        "MATCH,PROXY"]},
    {"code": "blocked-only", "name_en": "Only sites blocked in China", "name_zh": "仅被屏蔽的网站",
     "rules": [
        "DOMAIN-KEYWORD,google,PROXY",
        "DOMAIN-SUFFIX,bbc.com,PROXY", "DOMAIN-SUFFIX,bbci.co.uk,PROXY",
        "DOMAIN-SUFFIX,blogspot.com,PROXY", "DOMAIN-SUFFIX,chatgpt.com,PROXY",
        "DOMAIN-SUFFIX,discord.com,PROXY", "DOMAIN-SUFFIX,dropbox.com,PROXY",
        "DOMAIN-SUFFIX,facebook.com,PROXY", "DOMAIN-SUFFIX,fbcdn.net,PROXY",
        "DOMAIN-SUFFIX,ggpht.com,PROXY", "DOMAIN-SUFFIX,gmail.com,PROXY",
        "DOMAIN-SUFFIX,gstatic.com,PROXY", "DOMAIN-SUFFIX,instagram.com,PROXY",
        "DOMAIN-SUFFIX,medium.com,PROXY", "DOMAIN-SUFFIX,netflix.com,PROXY",
        "DOMAIN-SUFFIX,nflxvideo.net,PROXY", "DOMAIN-SUFFIX,nytimes.com,PROXY",
        "DOMAIN-SUFFIX,openai.com,PROXY", "DOMAIN-SUFFIX,pinterest.com,PROXY",
        "DOMAIN-SUFFIX,reddit.com,PROXY", "DOMAIN-SUFFIX,reuters.com,PROXY",
        "DOMAIN-SUFFIX,signal.org,PROXY", "DOMAIN-SUFFIX,spotify.com,PROXY",
        "DOMAIN-SUFFIX,t.co,PROXY", "DOMAIN-SUFFIX,t.me,PROXY",
        "DOMAIN-SUFFIX,telegram.org,PROXY", "DOMAIN-SUFFIX,twimg.com,PROXY",
        "DOMAIN-SUFFIX,twitter.com,PROXY", "DOMAIN-SUFFIX,vimeo.com,PROXY",
        "DOMAIN-SUFFIX,whatsapp.com,PROXY", "DOMAIN-SUFFIX,whatsapp.net,PROXY",
        "DOMAIN-SUFFIX,wikimedia.org,PROXY", "DOMAIN-SUFFIX,wikipedia.org,PROXY",
        "DOMAIN-SUFFIX,x.com,PROXY", "DOMAIN-SUFFIX,youtu.be,PROXY",
        "DOMAIN-SUFFIX,youtube.com,PROXY", "DOMAIN-SUFFIX,ytimg.com,PROXY",
        "MATCH,DIRECT"]}]})";

}  // namespace

RoutingPresets RoutingPresets::bundled() {
    // The text is parsed at run time and value() counts on that to succeed, so a slip in the JSON
    // above shows when this is called, not when it is compiled.
    return read(json::read<json::Value>(kPresets).value());
}

}  // namespace torvale
