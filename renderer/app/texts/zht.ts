/*
 * Traditional Chinese texts for starting the app, connection problems, a missing git and two
 * commands.
 */
import type en from "#renderer/app/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * The placeholders `{{server}}` and `{{address}}` are names, not words to translate; only the text
 * and the quotation marks around them differ.
 */
export default {
  "desktop.server.local": "本機",
  "app.starting": "正在啟動助手…",
  "app.server.unreachable": "無法連線到「{{server}}」上的助手",
  "app.server.retrying": "正在重試…",
  "app.server.otherServers": "其他伺服器",
  "app.server.refused": "「{{server}}」不接受儲存的密碼。",
  "app.server.newPassword": "助手的密碼已更換，請開啟終端機裡顯示的網址。",
  "app.server.changePassword": "更改密碼",
  "app.server.lost": "與助手的連線已中斷，正在重試…",
  "app.git.missing": "助手的修改將無法復原",
  "app.git.missing.description": "找不到 git。請從 {{address}} 下載安裝，然後重新啟動應用程式。",
  "app.git.download": "下載 git",
  "command.logs.export": "匯出記錄",
  "command.window.new": "新增視窗"
} satisfies Translation<typeof en>
