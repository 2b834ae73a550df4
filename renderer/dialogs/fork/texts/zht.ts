/*
 * Holds the traditional Chinese texts of the fork dialog, which the compiler checks against the
 * type of the English ones.
 */
import type en from "#renderer/dialogs/fork/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "command.session.fork": "從訊息建立分支",
  "command.session.fork.description": "在新對話中從先前的某則訊息重新開始",
  "dialog.fork.description": "新對話保留所選訊息之前的內容，這則訊息可以修改後再傳送。檔案不會變動。",
  "dialog.fork.empty": "還沒有可以建立分支的訊息",
  "dialog.fork.earlier": "載入更早的訊息"
} satisfies Translation<typeof en>
