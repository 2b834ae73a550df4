/*
 * Holds the PDF view's texts in traditional Chinese, type-checked against the English ones.
 */
import type en from "#renderer/content/pdf/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "pdf.pages": "PDF 頁面",
  "pdf.page": "第 {{number}} 頁",
  "pdf.pageFailed": "無法顯示此頁。"
} satisfies Translation<typeof en>
