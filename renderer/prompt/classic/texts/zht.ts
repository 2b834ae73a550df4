/*
 * Holds the Traditional Chinese texts of the classic message box, checked at compile time against
 * the type of the English ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/prompt/classic/texts/en.ts"

/**
 * The name in double braces has to match the value that the code passes, which is `example` for
 * both placeholders that have one.
 */
export default {
  "prompt.placeholder.normal": "說說你要做什麼，比如「{{example}}」",
  "prompt.placeholder.simple": "接著說",
  "prompt.placeholder.shell": "輸入指令，比如 {{example}}",
  "prompt.placeholder.summarizeComment": "補充說明這則註解，也可以直接傳送",
  "prompt.placeholder.summarizeComments": "補充說明這些註解，也可以直接傳送",
  "prompt.example.polish": "潤飾摘要",
  "prompt.example.outline": "列出文獻回顧的大綱",
  "prompt.example.check": "核對緒論中的參考文獻",
  "prompt.popover.emptyResults": "沒有符合的檔案或助手",
  "prompt.popover.emptyCommands": "沒有符合的指令",
  "prompt.slash.badge.skill": "技能",
  "prompt.slash.badge.mcp": "MCP",
  "prompt.slash.badge.custom": "自訂"
} satisfies Translation<typeof en>
