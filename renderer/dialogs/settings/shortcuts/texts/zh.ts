import type en from "#renderer/dialogs/settings/shortcuts/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "settings.shortcuts.search.placeholder": "搜索命令或按键",
  "settings.shortcuts.search.empty": "没有匹配的快捷键",
  "settings.shortcuts.pressKeys": "请按下按键…",
  "settings.shortcuts.hint": "按 Esc 取消，按退格键清除",
  "settings.shortcuts.unassigned": "未设置",
  "settings.shortcuts.conflict.title": "这个快捷键已被占用",
  "settings.shortcuts.conflict.description": "{{keybind}} 已用于“{{titles}}”。",
  "settings.shortcuts.reset.button": "恢复默认",
  "settings.shortcuts.reset.toast.title": "已恢复默认快捷键",
  "settings.shortcuts.reset.toast.description": "你设置的快捷键已清除。",
  "settings.shortcuts.group.general": "通用",
  "settings.shortcuts.group.session": "对话",
  "settings.shortcuts.group.navigation": "文件",
  "settings.shortcuts.group.modelAndAgent": "模型与助手",
  "settings.shortcuts.group.prompt": "输入框",
  "settings.shortcuts.group.terminal": "终端"
} satisfies Translation<typeof en>
