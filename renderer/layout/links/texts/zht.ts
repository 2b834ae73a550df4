/*
 * Provides the Traditional Chinese texts for links, checked at compile time against the type of
 * the English ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/layout/links/texts/en.ts"

export default {
  "deepLink.title": "開啟這個資料夾？",
  "deepLink.description": "一個連結要求將它作為專案開啟。開啟時會載入其中的設定並執行外掛，請只開啟你信任的資料夾。",
  "deepLink.open": "開啟資料夾",
  "deepLink.refused": "未開啟連結：它必須以完整路徑指向這台電腦上的資料夾。",
  "deepLink.otherServer": "未開啟連結：這個視窗連線的是另一台電腦。"
} satisfies Translation<typeof en>
