import type en from "#renderer/dialogs/settings/shortcuts/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "settings.shortcuts.search.placeholder": "搜尋命令或按鍵",
  "settings.shortcuts.search.empty": "沒有符合的快速鍵",
  "settings.shortcuts.pressKeys": "請按下按鍵…",
  "settings.shortcuts.hint": "按 Esc 取消，按倒退鍵清除",
  "settings.shortcuts.unassigned": "未設定",
  "settings.shortcuts.conflict.title": "這個快速鍵已被使用",
  "settings.shortcuts.conflict.description": "{{keybind}} 已用於「{{titles}}」。",
  "settings.shortcuts.reset.button": "還原預設",
  "settings.shortcuts.reset.toast.title": "已還原預設快速鍵",
  "settings.shortcuts.reset.toast.description": "你設定的快速鍵已清除。",
  "settings.shortcuts.group.general": "一般",
  "settings.shortcuts.group.session": "對話",
  "settings.shortcuts.group.navigation": "檔案",
  "settings.shortcuts.group.modelAndAgent": "模型與助手",
  "settings.shortcuts.group.prompt": "輸入框",
  "settings.shortcuts.group.terminal": "終端機"
} satisfies Translation<typeof en>
