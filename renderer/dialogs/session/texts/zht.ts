import type en from "#renderer/dialogs/session/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "session.delete.title": "刪除這個對話？",
  "session.delete.confirm": "對話中的所有訊息將被刪除，無法復原。",
  "session.delete.confirm.project": "對話中的所有訊息將被刪除，無法復原。專案裡的檔案不受影響。",
  "session.delete.files": "這個對話的檔案不會刪除，會留在對話資料夾裡。",
  "session.delete.folder": "資料夾",
  "session.delete.button": "刪除對話"
} satisfies Translation<typeof en>
