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
  "ui.sessionTurn.diffs.noText": "这处改动无法以文本显示。",
  "ui.setBack.restored": "已复原",
  "ui.setBack.exchanged": "现在是新版",
  "ui.setBack.takeLater": "换回新版",
  "ui.setBack.takeEarlier": "复原",
  "ui.setBack.takeOther": "换回另一版",
  "ui.setBack.removed": "已移出项目",
  "ui.setBack.returned": "在项目中",
  "ui.setBack.return": "放回",
  "ui.setBack.moveOut": "移出",
  "ui.setBack.kept": "如果其中有不是助手写的内容，30 天内可以取回。",
  "ui.setBack.noFiles": "命令运行期间产生的内容已移出项目，保留 30 天。",
  "ui.setBack.openFolder": "打开文件夹",
  "ui.setBack.gone": "这个版本已不存在。",
  "ui.setBack.refused": "这个文件无法更换。请在其他程序中关闭它，然后重试。"
} satisfies Translation<typeof en>
