/*
 * Supplies the Traditional Chinese wording for the folder trust line and dialog. It has the same
 * shape as the Simplified one, but its terms differ, so a change in one file has to be worded anew
 * in the other.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/trust/texts/en.ts"

/**
 * The check against the English type happens at compile time only. It covers the shape of the
 * object, not whether a sentence still says the same as the English one.
 */
export default {
  "trust.runs": "這個資料夾帶有會執行程式的設定，尚未啟用",
  "trust.asks": "這個資料夾帶有需要你同意的設定，尚未啟用",
  "trust.view": "檢視",
  "trust.agree": "信任",
  "trust.sending": "正在啟用…",
  "trust.failed": "未能啟用這個資料夾的設定",
  "trust.dialog.title": "「{{folder}}」的設定會做什麼",
  "trust.dialog.description":
    "在你信任這個資料夾之前，這些都不會發生，對話和讀寫檔案不受影響。如果資料夾來自別人，請先確認你認識對方。這些程式改動後會再次詢問你，它們用到的其他檔案改動後則不會。",
  "trust.dialog.stopsWork": "現在信任會中斷進行中的回答，並關閉已開啟的終端機。",
  "trust.dialog.later": "先不啟用",
  "trust.dialog.agree": "信任資料夾",
  "trust.kind.plugin": "執行外掛，它們能在這台電腦上做你能做的任何事",
  "trust.kind.tool": "讓助手使用這個資料夾自帶的程式",
  "trust.kind.package": "下載並安裝套件",
  "trust.kind.mcp": "啟動或連線外部工具（MCP 伺服器）",
  "trust.kind.lsp": "執行檢查程式碼的程式（語言伺服器）",
  "trust.kind.formatter": "助手修改檔案後，執行整理格式的程式",
  "trust.kind.provider": "更改模型服務，對話和金鑰可能傳往別的位址",
  "trust.kind.model": "換用別的模型，對話會傳給提供這些模型的服務",
  "trust.kind.request": "要求模型服務做別的事，例如使用別人的工具",
  "trust.kind.shell": "改用別的程式來執行助手的命令",
  "trust.kind.share": "把對話發佈到網路上",
  "trust.kind.permission": "讓助手不再詢問你，直接做這些事",
  "trust.kind.undo": "不再保留檔案的舊內容，助手的修改將無法收回",
  "trust.kind.variable": "讀取環境變數，其中可能有金鑰",
  "trust.kind.file": "讀取這些檔案，內容可能傳往別處",
  "trust.kind.command": "你使用這個資料夾的命令時，執行程式",
  "trust.kind.address": "從這些網址取來內容交給助手",
  "trust.kind.git": "檢視或儲存變更和版本時，執行程式或從網路上取內容",
  "trust.kind.other": "改變助手的工作方式"
} satisfies Translation<typeof en>
