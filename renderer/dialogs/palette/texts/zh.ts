/*
 * Gives the simplified Chinese headings and status notes of the palette, checked by `satisfies`
 * against the keys of the English texts.
 */
import type en from "#renderer/dialogs/palette/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "palette.group.commands": "命令",
  "palette.group.sessions": "对话",
  "palette.group.files": "文件",
  "palette.searching": "正在搜索…",
  "palette.empty": "没有匹配的命令、对话或文件",
  "palette.noFiles": "没有匹配的文件",
  "palette.failed": "搜索未能完成，请检查与服务器的连接。"
} satisfies Translation<typeof en>
