/*
 * Traditional Chinese texts for the session routes, checked against the type of the English ones.
 * Placeholders such as `{{distro}}` must keep their names.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/route/texts/en.ts"

export default {
  "quorvel.mode.preparing": "正在準備資料夾…",
  "session.distribution.failed": "{{distro}} 中的助手沒有執行",
  "session.error.notFound": "找不到這個對話",
  "session.error.notFound.description": "它可能已被刪除，或屬於另一台伺服器。",
  "session.error.notFound.moveUnsent": "把未傳送的文字移到新對話",
  "session.error.notFound.closeTab": "關閉分頁"
} satisfies Translation<typeof en>
