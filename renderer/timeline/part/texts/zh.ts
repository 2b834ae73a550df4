import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/part/texts/en.ts"

export default {
  "ui.messagePart.compaction": "此前对话的摘要",
  "ui.message.copyResponse": "复制回答",
  "ui.message.interrupted": "已中断",
  "ui.message.duration.seconds": "{{count}} 秒",
  "ui.message.duration.minutesSeconds": "{{minutes}} 分 {{seconds}} 秒"
} satisfies Translation<typeof en>
