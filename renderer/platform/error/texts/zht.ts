/*
 * Holds the Traditional Chinese texts for the same keys, with its own wording and quotation marks
 * rather than converted characters alone. The English import serves only the type check at the end
 * and is gone at runtime.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/platform/error/texts/en.ts"

/**
 * The names in double braces must stay as in English, since callers pass values under them: `{
 * status: 401 }` gives "狀態碼：401". The heading for a cause needs no line break of its own, because
 * formatErrorChain adds one after it.
 */
export default {
  "common.unknown": "未知",
  "error.chain.causedBy": "起因：",
  "error.chain.mcpFailed": "MCP 伺服器「{{name}}」發生錯誤",
  "error.chain.providerAuthFailed": "無法通過 {{provider}} 的驗證：{{message}}",
  "error.chain.apiError": "API 發生錯誤",
  "error.chain.status": "狀態碼：{{status}}",
  "error.chain.retryable": "可重試：{{retryable}}",
  "error.chain.responseBody": "回應內容：{{body}}",
  "error.chain.providerInitFailed": "無法啟用供應商「{{provider}}」，請檢查金鑰和設定。",
  "error.chain.configJsonInvalid": "設定檔 {{path}} 不是有效的 JSON",
  "error.chain.configJsonInvalidWithMessage": "設定檔 {{path}} 不是有效的 JSON：{{message}}",
  "error.chain.configDirectoryTypo": "{{path}} 中的資料夾「{{dir}}」不會被讀取，請改名為「{{suggestion}}」。",
  "error.chain.configFrontmatterError": "無法解析 {{path}} 開頭的中繼資料：{{message}}",
  "error.page.circular": "[循環參照]",
  "error.page.title": "頁面發生問題",
  "error.page.description": "你的對話和檔案不受影響，重新載入即可繼續。",
  "error.page.server.title": "助手無法啟動",
  "error.page.server.description": "你的對話和檔案都沒有改動。如果重新啟動無效，請查看下方的原因。",
  "error.page.server.noLocks":
    "存放對話的磁碟不支援檔案鎖定，有些網路磁碟就是這樣。請用 --user-data-dir=資料夾 啟動 Quorvel，並選擇本機磁碟上的資料夾。",
  "error.page.details": "錯誤詳情",
  "error.page.action.reload": "重新載入",
  "error.page.action.restart": "重新啟動",
  "error.page.action.exportLogs": "匯出記錄",
  "error.page.logsExported": "記錄已儲存到 {{path}}",
  "error.page.logsFailed": "無法匯出記錄：{{message}}"
} satisfies Translation<typeof en>
