import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/artifact/texts/en.ts"

export default {
  "ui.message.collapse": "收合",
  "ui.message.expand": "展開",
  "ui.artifact.read": "已讀取",
  "ui.artifact.read.pending": "正在讀取…",
  "ui.artifact.read.text": "已讀取文字",
  "ui.artifact.read.unseen": "助手看不到內容",
  "ui.artifact.write": "已寫入",
  "ui.artifact.write.pending": "正在寫入…",
  "ui.artifact.edit": "已編輯",
  "ui.artifact.edit.pending": "正在編輯…",
  "ui.artifact.generating": "完成後在這裡預覽。",
  "ui.artifact.preview": "預覽",
  "ui.artifact.code": "原始檔",
  "ui.artifact.changes": "變更",
  "ui.artifact.show": "顯示預覽",
  "ui.artifact.waiting": "這個網頁可能帶有指令碼，在瀏覽器中執行時也許會連網。",
  "ui.artifact.wantsSites": "這個網頁要造訪以下網站，允許後也能向它們傳送資料：",
  "ui.artifact.allowSites": "允許造訪",
  "ui.artifact.refresh": "重新整理",
  "ui.artifact.fullscreen": "全螢幕檢視",
  "ui.artifact.openBeside": "在側邊欄開啟",
  "ui.artifact.openInApp": "以預設應用程式開啟",
  "ui.artifact.unavailable": "無法在這裡預覽這個檔案。",
  "ui.artifact.cut": "其餘內容請以全螢幕檢視。"
} satisfies Translation<typeof en>
