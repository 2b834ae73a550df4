/*
 * Holds the traditional Chinese labels of the PDF pages, typed against the English ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/review/pdf/texts/en.ts"

export default {
  "pdf.pages": "PDF 頁面",
  "pdf.page": "第 {{number}} 頁",
  "pdf.pageFailed": "無法顯示此頁。"
} satisfies Translation<typeof en>
