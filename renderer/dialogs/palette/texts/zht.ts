/*
 * Gives the traditional Chinese headings and status notes of the palette, checked by `satisfies`
 * against the keys of the English texts.
 */
import type en from "#renderer/dialogs/palette/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "palette.group.commands": "指令",
  "palette.group.sessions": "對話",
  "palette.group.files": "檔案",
  "palette.searching": "正在搜尋…",
  "palette.empty": "沒有相符的指令、對話或檔案",
  "palette.noFiles": "沒有符合的檔案",
  "palette.failed": "搜尋未能完成，請檢查與伺服器的連線。"
} satisfies Translation<typeof en>
