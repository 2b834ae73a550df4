/*
 * Simplified Chinese texts for starting the app, connection problems, a missing git and two
 * commands.
 */
import type en from "#renderer/app/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * `{{server}}` and `{{address}}` keep their English names, since placeholders are filled in by
 * name, but may move within the sentence.
 */
export default {
  "desktop.server.local": "本机",
  "app.starting": "正在启动助手…",
  "app.server.unreachable": "无法连接到“{{server}}”上的助手",
  "app.server.retrying": "正在重试…",
  "app.server.otherServers": "其他服务器",
  "app.server.refused": "“{{server}}”不接受保存的密码。",
  "app.server.newPassword": "助手的密码已更换，请打开终端里显示的地址。",
  "app.server.changePassword": "更改密码",
  "app.server.lost": "与助手的连接已断开，正在重试…",
  "app.git.missing": "助手的修改将无法撤回",
  "app.git.missing.description": "没有找到 git。请从 {{address}} 下载安装，然后重启应用。",
  "app.git.download": "下载 git",
  "command.logs.export": "导出日志",
  "command.window.new": "新建窗口"
} satisfies Translation<typeof en>
