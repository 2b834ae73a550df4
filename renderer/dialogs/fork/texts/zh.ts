/*
 * Holds the simplified Chinese texts of the fork dialog. The English file is imported as a type
 * only, to check them.
 */
import type en from "#renderer/dialogs/fork/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "command.session.fork": "从消息创建分支",
  "command.session.fork.description": "在新对话中从之前的某条消息重新开始",
  "dialog.fork.description": "新对话保留所选消息之前的内容，这条消息可以修改后再发送。文件不会改动。",
  "dialog.fork.empty": "还没有可以创建分支的消息",
  "dialog.fork.earlier": "加载更早的消息"
} satisfies Translation<typeof en>
