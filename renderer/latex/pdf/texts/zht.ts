/*
 * Supplies the Traditional Chinese texts of the PDF view, type-checked against the English ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/pdf/texts/en.ts"

export default {
  "quorvel.latex.preview": "PDF 預覽",
  "quorvel.latex.pdfFailed": "無法開啟 PDF，請重新編譯。",
  "quorvel.latex.syncHint": "按兩下或按 Enter 跳至原始碼"
} satisfies Translation<typeof en>
