/*
 * Holds the Simplified Chinese texts of the PDF view, type-checked against the English ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/pdf/texts/en.ts"

export default {
  "quorvel.latex.preview": "PDF 预览",
  "quorvel.latex.pdfFailed": "无法打开 PDF，请重新编译。",
  "quorvel.latex.syncHint": "双击或按 Enter 跳转到源码"
} satisfies Translation<typeof en>
