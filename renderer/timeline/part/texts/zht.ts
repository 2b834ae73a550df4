import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/part/texts/en.ts"

export default {
  "ui.messagePart.compaction": "先前對話的摘要",
  "ui.message.copyResponse": "複製回答",
  "ui.message.interrupted": "已中斷",
  "ui.message.duration.seconds": "{{count}} 秒",
  "ui.message.duration.minutesSeconds": "{{minutes}} 分 {{seconds}} 秒"
} satisfies Translation<typeof en>
