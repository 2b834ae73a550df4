/*
 * Gives the Traditional Chinese wording for sending and stopping prompts, checked against the type
 * of the English texts.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/prompt/send/texts/en.ts"

/**
 * The 5 minutes and 75 MB are part of the sentences, so a changed limit has to be edited here and
 * in the other languages.
 */
export default {
  "prompt.stopped": "已停止回答",
  "prompt.toast.sendFailed": "訊息未傳送",
  "prompt.toast.sendFailedInHistory": "訊息未傳送，清空輸入框後按 ↑ 即可找回",
  "prompt.toast.typedKept.title": "你剛才輸入的內容還在",
  "prompt.toast.typedKept.description": "清空輸入框後按 ↑ 即可找回。",
  "prompt.toast.alreadySent": "這則訊息先前已經送達，因此沒有重複傳送。",
  "prompt.toast.notReady": "這個專案的模型和助理尚未載入完成，請稍後再傳送。",
  "prompt.error.worktreeTimeout": "已等待 5 分鐘，工作樹仍未就緒。",
  "prompt.error.attachmentMissing": "無法讀取附件「{{name}}」，請移除後重新加入。",
  "prompt.error.pictureUnreadable": "無法讀取圖片「{{name}}」，請另存為 JPEG 或 PNG，或改用螢幕截圖。",
  "prompt.error.tooLarge": "附件合計太大，一次最多傳送 75 MB。請把檔案放進專案資料夾，再用 @ 引用。",
  "prompt.error.unreachable": "無法連線到伺服器，請在恢復連線後重新傳送。"
} satisfies Translation<typeof en>
