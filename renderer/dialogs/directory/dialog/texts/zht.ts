/*
 * Gives the same texts in Traditional Chinese. The English module is imported for its type alone,
 * so its texts aren't loaded by this import.
 */
import type en from "#renderer/dialogs/directory/dialog/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "dialog.directory.action.selectFolder": "選擇資料夾",
  "dialog.directory.action.selectFile": "選擇檔案",
  "dialog.directory.group.projects": "專案",
  "dialog.directory.group.folders": "資料夾",
  "dialog.directory.path": "輸入路徑或名稱",
  "dialog.directory.parent": "上一層",
  "dialog.directory.home": "個人資料夾",
  "dialog.directory.failed": "無法開啟這個資料夾，請檢查路徑。",
  "dialog.directory.empty": "這個資料夾是空的",
  "dialog.directory.noFolders": "這裡沒有子資料夾"
} satisfies Translation<typeof en>
