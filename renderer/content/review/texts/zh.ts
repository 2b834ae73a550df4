import type en from "#renderer/content/review/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "ui.sessionReview.collapseAll": "全部收起",
  "ui.sessionReview.expandAll": "全部展开",
  "ui.sessionReview.openFile": "打开文件",
  "ui.sessionReview.change.added": "新增",
  "ui.sessionReview.change.removed": "已删除",
  "ui.sessionReview.change.modified": "已修改",
  "ui.sessionReview.largeDiff.title": "更改较多",
  "ui.sessionReview.largeDiff.meta": "共有 {{current}} 行不同。超过 {{limit}} 行的更改不会自动显示。",
  "ui.sessionReview.largeDiff.renderAnyway": "显示更改"
} satisfies Translation<typeof en>
