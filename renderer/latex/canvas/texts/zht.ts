/*
 * Gives the Traditional Chinese wording for the keys of the English table, which is imported only
 * as a type to check this one against.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/canvas/texts/en.ts"

/**
 * This is no character-by-character conversion of the Simplified table: the terms differ too, such
 * as 原始碼 for 源码 and 檔案 for 文件. A changed text therefore needs its own wording here, with the names
 * in double braces kept.
 */
export default {
  "quorvel.latex.resizeSplit": "調整原始碼與 PDF 的比例",
  "quorvel.latex.opening": "正在開啟…",
  "quorvel.latex.chooseFile": "從檔案清單選擇或新增一個檔案",
  "quorvel.latex.assetReadonly": "這個檔案不是文字，無法在這裡編輯",
  "quorvel.latex.otherEncoding": "這個檔案不是 UTF-8 編碼，另存為 UTF-8 再上傳後才能編輯",
  "quorvel.latex.assetNoPreview": "無法預覽這個檔案",
  "quorvel.latex.noPdf": "還沒有 PDF",
  "quorvel.latex.missingFromPdf": "缺少檔案：{{files}}",
  "quorvel.latex.missingFromFont": "字型缺字：{{characters}}",
  "quorvel.latex.undefinedReferences": "引用未找到：{{keys}}",
  "quorvel.latex.syncLocating": "正在定位原始碼…",
  "quorvel.latex.syncFailed": "無法定位原始碼，請重試。",
  "quorvel.latex.syncNotFound": "這裡沒有對應的原始碼。",
  "quorvel.latex.syncBbl": "參考文獻是編譯時產生的，請在 .bib 檔案中修改。",
  "quorvel.latex.syncToc": "目錄是編譯時產生的，請在正文中修改標題。",
  "quorvel.latex.syncMissingFile": "這裡來自 {{path}}，它不在專案中。",
  "quorvel.latex.syncPdfLocating": "正在定位到 PDF…",
  "quorvel.latex.syncPdfNeedCompile": "還沒有 PDF，請先編譯。",
  "quorvel.latex.syncPdfFailed": "無法定位到 PDF，請重試。",
  "quorvel.latex.syncPdfNotFound": "這一行在 PDF 中沒有對應的內容。"
} satisfies Translation<typeof en>
