import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/part/texts/en.ts"

export default {
  "ui.messagePart.compaction": "先前對話的摘要",
  "ui.messagePart.snapshot.saving": "正在先儲存資料夾的目前狀態，以便之後復原。資料較多時需要一些時間。",
  "ui.messagePart.snapshot.failed": "未能儲存資料夾的狀態，這一步對檔案的修改無法復原。",
  "ui.messagePart.snapshot.unsaved":
    "這一步對 {{names}} 的修改無法復原：檔案太大、無法讀取、正在寫入、只在雲端，或磁碟空間不足，所以沒有備份。",
  "ui.messagePart.waitsFor": "有一條命令正在執行，可能會用到這個檔案，等它結束後再修改：{{command}}",
  "ui.message.copyResponse": "複製回答",
  "ui.message.interrupted": "已中斷",
  "ui.message.duration.seconds": "{{count}} 秒",
  "ui.message.duration.minutesSeconds": "{{minutes}} 分 {{seconds}} 秒"
} satisfies Translation<typeof en>
