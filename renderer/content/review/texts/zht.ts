import type en from "#renderer/content/review/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "ui.sessionReview.collapseAll": "全部收合",
  "ui.sessionReview.expandAll": "全部展開",
  "ui.sessionReview.openFile": "開啟檔案",
  "ui.sessionReview.change.added": "新增",
  "ui.sessionReview.change.removed": "已刪除",
  "ui.sessionReview.change.modified": "已修改",
  "ui.sessionReview.largeDiff.title": "變更較多",
  "ui.sessionReview.largeDiff.meta": "共有 {{current}} 行不同。超過 {{limit}} 行的變更不會自動顯示。",
  "ui.sessionReview.largeDiff.renderAnyway": "顯示變更"
} satisfies Translation<typeof en>
