/*
 * Gives the Traditional Chinese texts under the keys of the English ones. Placeholders such as
 * {{line}} keep their English names, while the words around them follow Chinese order.
 */
import type en from "#renderer/content/comment/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "ui.lineComment.add": "新增註解",
  "ui.lineComment.placeholder": "這裡要怎麼改？輸入 @ 可提及檔案",
  "ui.lineComment.cancel": "取消",
  "ui.lineComment.submit": "註解",
  "ui.lineComment.line": "第 {{line}} 行",
  "ui.lineComment.lines": "第 {{from}}–{{to}} 行",
  "ui.lineComment.oldLine": "原第 {{line}} 行",
  "ui.lineComment.oldLines": "原第 {{from}}–{{to}} 行",
  "ui.lineComment.lost": "原文已改動或刪除",
  "ui.lineComment.span": "{{from}}至{{to}}"
} satisfies Translation<typeof en>
