/*
 * Supplies the Traditional Chinese wording for the same keys as the English file, whose type is
 * all that is imported from it.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/panel/texts/en.ts"

/**
 * `satisfies` checks the object against `Translation` while the export keeps its own inferred
 * type.
 */
export default {
  "session.panel.reviewAndFiles": "變更與檔案",
  "session.panel.tabs": "開啟的檔案",
  "session.panel.failed": "無法顯示此內容。",
  "session.tab.review": "變更",
  "session.tab.context": "上下文",
  "session.review.filesChanged": "{{count}} 項變更",
  "session.files.all": "所有檔案",
  "session.files.empty": "專案裡還沒有檔案",
  "session.files.unchanged": "沒有可檢視的變更",
  "session.files.selectToOpen": "選擇一個檔案，在這裡檢視",
  "session.files.blank": "檔案是空的，或已不存在",
  "session.files.listFailed": "無法列出檔案。",
  "session.files.loadFailed": "無法讀取檔案：{{reason}}",
  "command.context.open": "檢視對話的上下文"
} satisfies Translation<typeof en>
