/*
 * Supplies the Traditional Chinese texts for the keys of the English file, which is imported only
 * as a type. `satisfies` has the compiler check them against it.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/platform/texts/en.ts"

export default {
  "command.settings.open": "開啟設定",
  "command.category.settings": "設定",
  "storage.failed.read.title": "無法讀取已儲存的內容",
  "storage.failed.read.description": "原有內容沒有被覆寫。恢復讀取後會儲存你的變更。",
  "storage.failed.write.title": "無法儲存草稿或設定",
  "storage.failed.write.description": "變更暫時保留在此視窗中，請檢查磁碟是否還有空間。",
  "storage.failed.memory.description": "瀏覽器儲存空間已滿或遭停用，變更只會保留到頁面關閉。"
} satisfies Translation<typeof en>
