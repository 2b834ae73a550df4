/*
 * Holds the Traditional Chinese texts of the file preview, looked up by the same keys as the
 * English ones. The English table is imported as a type, so it costs nothing at run time and
 * serves to check this object: `satisfies` compares the two when compiling. Names in double
 * braces, such as {{rows}}, are filled in later and must stay untranslated.
 */
import type en from "#renderer/content/artifact/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "quorvel.artifact.title": "檔案預覽",
  "quorvel.artifact.preview": "預覽",
  "quorvel.artifact.source": "原始碼",
  "quorvel.artifact.zoomIn": "放大",
  "quorvel.artifact.zoomOut": "縮小",
  "quorvel.artifact.previous": "上一頁",
  "quorvel.artifact.next": "下一頁",
  "quorvel.artifact.loading": "正在產生預覽…",
  "quorvel.artifact.size": "檔案太大，無法預覽，請用其他應用程式開啟。",
  "quorvel.artifact.error": "無法預覽此檔案，它可能已損毀或格式不受支援。",
  "quorvel.artifact.legacy": "無法讀取這份舊格式檔案，請用 Office 或 WPS 開啟，另存為 .docx、.xlsx 或 .pptx。",
  "quorvel.artifact.password": "檔案設有密碼，請用其他應用程式開啟。",
  "quorvel.artifact.archiveHint": "顯示項目總數和前 1000 個名稱，不會解壓縮",
  "quorvel.artifact.documentHint": "閱讀檢視，版面與原始檔案不同",
  "quorvel.artifact.textOnlyHint": "舊格式檔案只顯示文字和表格，圖片和版面請用 Office 或 WPS 查看",
  "quorvel.artifact.mediaHint": "如果無法播放，請用其他播放器開啟",
  "quorvel.artifact.eitherEncoding": "無法確定這個檔案的編碼。目前以 {{encoding}} 顯示，也可能是 {{other}}",
  "quorvel.artifact.uncertainEncoding": "無法確定這個檔案的編碼。目前以 {{encoding}} 顯示，文字可能有誤",
  "quorvel.artifact.sheets": "工作表",
  "quorvel.artifact.hidden": "在檔案中已隱藏",
  "quorvel.artifact.emptySheet": "這張工作表是空的",
  "quorvel.artifact.sheetCut": "僅顯示前 {{rows}} 列、前 {{columns}} 欄"
} satisfies Translation<typeof en>
