import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/row/texts/en.ts"

export default {
  "ui.message.speaker.user": "你",
  "ui.message.speaker.assistant": "助手",
  "ui.sessionTurn.status.thinking": "正在思考",
  "ui.sessionTurn.status.thinkingWithTopic": "正在思考：{{topic}}",
  "ui.sessionTurn.compaction": "压缩此前的对话",
  "ui.sessionTurn.compacted": "此前的对话已压缩",
  "ui.sessionTurn.diffs.changed.other": "改动了 {{count}} 个文件",
  "ui.sessionTurn.diffs.showAll": "显示全部",
  "ui.sessionTurn.diffs.showLess": "收起",
  "ui.sessionTurn.diffs.more": "显示其余 {{count}} 个文件",
  "ui.sessionTurn.diffs.noText": "这处改动无法以文本显示。"
} satisfies Translation<typeof en>
