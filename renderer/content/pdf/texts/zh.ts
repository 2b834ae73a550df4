/*
 * Holds the PDF view's texts in simplified Chinese, type-checked against the English ones.
 */
import type en from "#renderer/content/pdf/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "pdf.pages": "PDF 页面",
  "pdf.page": "第 {{number}} 页",
  "pdf.pageFailed": "无法显示此页。"
} satisfies Translation<typeof en>
