/*
 * Gives the Simplified Chinese texts under the keys of the English ones. `satisfies` has the
 * compiler check them against the English type, whose import is type-only and loads nothing at
 * runtime.
 */
import type en from "#renderer/content/comment/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "ui.lineComment.add": "添加批注",
  "ui.lineComment.placeholder": "这里要怎么改？输入 @ 可提及文件",
  "ui.lineComment.cancel": "取消",
  "ui.lineComment.submit": "批注",
  "ui.lineComment.line": "第 {{line}} 行",
  "ui.lineComment.lines": "第 {{from}}–{{to}} 行",
  "ui.lineComment.oldLine": "原第 {{line}} 行",
  "ui.lineComment.oldLines": "原第 {{from}}–{{to}} 行",
  "ui.lineComment.lost": "原文已改动或删除",
  "ui.lineComment.span": "{{from}}至{{to}}"
} satisfies Translation<typeof en>
