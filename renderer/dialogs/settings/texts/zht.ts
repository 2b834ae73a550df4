import type en from "#renderer/dialogs/settings/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "settings.title": "設定",
  "settings.saveFailed": "無法儲存這項設定",
  "settings.group.desktop": "桌面",
  "settings.group.server": "服務",
  "settings.tab.general": "一般",
  "settings.tab.shortcuts": "快速鍵",
  "settings.tab.about": "關於與更新",
  "settings.tab.providers": "供應商",
  "settings.tab.models": "模型",
  "settings.tab.servers": "伺服器",
  "settings.server.pick": "設定所屬的伺服器：{{server}}",
  "settings.server.restarts": "變更會中斷進行中的回答，並關閉已開啟的終端機。",
  "settings.server.working": "助手正在工作，現在變更會中斷進行中的回答。"
} satisfies Translation<typeof en>
