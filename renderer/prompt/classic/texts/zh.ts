/*
 * Holds the Simplified Chinese texts of the classic message box. The English file serves only as a
 * type to check them against.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/prompt/classic/texts/en.ts"

/**
 * Tests compare some of these strings literally, such as the placeholder for one comment and the
 * skill badge, so a new wording has to be changed there as well.
 */
export default {
  "prompt.placeholder.normal": "说说你要做什么，比如“{{example}}”",
  "prompt.placeholder.simple": "接着说",
  "prompt.placeholder.shell": "输入命令，比如 {{example}}",
  "prompt.placeholder.summarizeComment": "补充说明这条批注，也可以直接发送",
  "prompt.placeholder.summarizeComments": "补充说明这些批注，也可以直接发送",
  "prompt.example.polish": "润色摘要",
  "prompt.example.outline": "列出文献综述的提纲",
  "prompt.example.check": "核对引言中的参考文献",
  "prompt.popover.emptyResults": "没有匹配的文件或助手",
  "prompt.popover.emptyCommands": "没有匹配的命令",
  "prompt.slash.badge.skill": "技能",
  "prompt.slash.badge.mcp": "MCP",
  "prompt.slash.badge.custom": "自定义"
} satisfies Translation<typeof en>
