/*
 * Holds the viewer's texts in Traditional Chinese. Only the type of the English table is imported,
 * to compare keys while compiling.
 */
import type en from "#renderer/content/file/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * `satisfies` checks the entries but keeps the object's own type. As in Simplified Chinese, one
 * plural form serves every count, so `unchanged.one` is left out.
 */
export default {
  "ui.file.unchanged.other": "{{count}} 行未變更",
  "ui.file.moreUnchanged": "可能還有未變更的內容",
  "ui.file.expandAll": "全部展開",
  "ui.file.expandLine": "顯示整行",
  "ui.file.expandUnchanged": "展開未變更的行",
  "ui.file.lines": "用 ↑ ↓ 選取行，按 Enter 新增註解",
  "ui.file.noNewline": "檔案結尾沒有換行",
  "ui.fileSearch.placeholder": "在檔案中尋找",
  "ui.fileSearch.previousMatch": "上一個",
  "ui.fileSearch.nextMatch": "下一個",
  "ui.fileSearch.close": "關閉尋找",
  "ui.fileMedia.kind.image": "圖片",
  "ui.fileMedia.kind.audio": "音訊",
  "ui.fileMedia.state.removed": "{{kind}}已刪除",
  "ui.fileMedia.state.loading": "正在載入{{kind}}…",
  "ui.fileMedia.state.error": "無法載入{{kind}}。",
  "ui.fileMedia.state.unavailable": "無法預覽此{{kind}}",
  "ui.fileMedia.binary.title": "二進位檔案",
  "ui.fileMedia.binary.description.default": "這個檔案無法以文字顯示。",
  "ui.fileMedia.binary.description.path": "{{path}} 是二進位檔案，無法以文字顯示。"
} satisfies Translation<typeof en>
