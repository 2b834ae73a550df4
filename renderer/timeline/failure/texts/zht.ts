import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/failure/texts/en.ts"

export default {
  "ui.failure.disk": "磁碟空間不足，請騰出空間後重新傳送。",
  "ui.failure.key": "供應商不接受這個 API 金鑰，請檢查金鑰是否完整、是否仍然有效。",
  "ui.failure.address": "這個位址上沒有模型服務，請檢查供應商的 API 位址。",
  "ui.failure.unreachable": "無法連線到供應商，請檢查網路和 API 位址。",
  "ui.failure.balance": "供應商帳戶的餘額或額度不足，請儲值或換一個模型。",
  "ui.failure.model": "供應商沒有這個模型，請檢查模型名稱或換一個模型。",
  "ui.failure.refused": "供應商拒絕了請求，你的帳戶或所在地區可能無法使用這個模型。",
  "ui.failure.limit": "請求過於頻繁，已被供應商限制，請稍候或換一個模型。",
  "ui.failure.down": "供應商暫時無法使用，請稍候或換一個模型。",
  "ui.failure.overflow": "內容超出了模型的上下文長度，請少傳一些、開新對話，或換一個上下文更長的模型。",
  "ui.failure.length": "回答達到了模型的長度上限，沒有寫完。",
  "ui.failure.empty": "模型沒有給出回答，請重新傳送或換一個模型。",
  "ui.failure.filter": "這次回答被供應商的內容審核攔下了。",
  "ui.failure.unknown": "無法完成這次回答。",
  "ui.failure.row": "無法顯示這段內容，對話紀錄仍然完好。",
  "ui.failure.continue": "傳送「繼續」可以從這裡接著做。",
  "ui.failure.summary": "傳送 /compact 可以再壓縮一次。",
  "ui.failure.action.provider": "設定供應商",
  "ui.failure.action.model": "更換模型",
  "ui.failure.action.resend": "編輯後重送",
  "ui.sessionTurn.retry.retrying": "正在重試…",
  "ui.sessionTurn.retry.inSeconds": "{{seconds}} 秒後重試",
  "ui.sessionTurn.retry.attemptLine": "{{line}}（第 {{attempt}} 次）",
  "ui.sessionTurn.retry.geminiHot": "這個模型的額度暫時用完了。"
} satisfies Translation<typeof en>
