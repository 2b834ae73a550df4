/*
 * Holds the Traditional Chinese texts for the provider settings, with the English file serving as
 * the type to check against.
 */
import type en from "#renderer/dialogs/settings/providers/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * The wording is its own and not a conversion of the characters: a provider is 供應商 here but 服务商 in
 * the Simplified texts, so the two files have to be edited separately. As there, "other" covers
 * every count.
 */
export default {
  "settings.providers.section.connected": "已連接",
  "settings.providers.connected.empty": "還沒有連接供應商",
  "settings.providers.restarts": "變更會中斷進行中的回答，並關閉已開啟的終端機；只改名稱則不會。",
  "settings.providers.models.other": "{{count}} 個模型",
  "settings.providers.source.account": "隨帳號提供",
  "settings.providers.source.custom": "自訂",
  "settings.providers.source.api": "已儲存金鑰或登入",
  "settings.providers.source.env": "來自環境變數",
  "settings.providers.source.config": "來自設定檔",
  "settings.providers.source.builtIn": "內建",
  "settings.providers.connect": "連接",
  "settings.providers.reconnect": "重新連接",
  "settings.providers.disconnect": "中斷連接",
  "settings.providers.disconnect.title": "中斷與這個供應商的連接？",
  "settings.providers.disconnect.description": "已儲存的金鑰或登入資訊會被刪除，對話紀錄會保留。",
  "settings.providers.remove": "移除",
  "settings.providers.remove.title": "移除這個供應商？",
  "settings.providers.remove.description": "它的 API 位址、金鑰和模型清單會被刪除，對話紀錄會保留。",
  "settings.providers.toast.disconnected": "已中斷與 {{provider}} 的連接",
  "settings.providers.toast.remains": "已刪除儲存的資訊，但 {{provider}} 仍透過環境變數或設定檔保持連接。"
} satisfies Translation<typeof en>
