import type en from "#renderer/dialogs/settings/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "settings.title": "设置",
  "settings.saveFailed": "无法保存这项设置",
  "settings.group.desktop": "桌面",
  "settings.group.server": "服务",
  "settings.tab.general": "通用",
  "settings.tab.shortcuts": "快捷键",
  "settings.tab.about": "关于与更新",
  "settings.tab.providers": "服务商",
  "settings.tab.models": "模型",
  "settings.tab.servers": "服务器",
  "settings.server.pick": "设置所属的服务器：{{server}}",
  "settings.server.restarts": "更改会中断进行中的回答，并关闭已打开的终端。",
  "settings.server.working": "助手正在工作，现在更改会中断进行中的回答。"
} satisfies Translation<typeof en>
