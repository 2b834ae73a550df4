/*
 * Holds the Chinese labels of the PDF pages, typed against the English ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/review/pdf/texts/en.ts"

export default {
  "pdf.pages": "PDF 页面",
  "pdf.page": "第 {{number}} 页",
  "pdf.pageFailed": "无法显示此页。"
} satisfies Translation<typeof en>
