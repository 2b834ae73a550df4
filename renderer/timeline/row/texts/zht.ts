import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/row/texts/en.ts"

export default {
  "ui.message.speaker.user": "你",
  "ui.message.speaker.assistant": "助手",
  "ui.sessionTurn.status.thinking": "正在思考",
  "ui.sessionTurn.status.thinkingWithTopic": "正在思考：{{topic}}",
  "ui.sessionTurn.compaction": "壓縮先前的對話",
  "ui.sessionTurn.compacted": "先前的對話已壓縮",
  "ui.sessionTurn.diffs.changed.other": "變更了 {{count}} 個檔案",
  "ui.sessionTurn.diffs.showAll": "顯示全部",
  "ui.sessionTurn.diffs.showLess": "收合",
  "ui.sessionTurn.diffs.more": "顯示其餘 {{count}} 個檔案",
  "ui.sessionTurn.diffs.noText": "這項變更無法以文字顯示。",
  "ui.setBack.restored": "已復原",
  "ui.setBack.exchanged": "現在是新版",
  "ui.setBack.takeLater": "換回新版",
  "ui.setBack.takeEarlier": "復原",
  "ui.setBack.takeOther": "換回另一版",
  "ui.setBack.removed": "已移出專案",
  "ui.setBack.returned": "在專案中",
  "ui.setBack.return": "放回",
  "ui.setBack.moveOut": "移出",
  "ui.setBack.kept": "如果其中有不是助手寫的內容，30 天內可以取回。",
  "ui.setBack.noFiles": "命令執行期間產生的內容已移出專案，保留 30 天。",
  "ui.setBack.openFolder": "開啟資料夾",
  "ui.setBack.gone": "這個版本已不存在。",
  "ui.setBack.refused": "這個檔案無法更換。請在其他程式中關閉它，然後重試。"
} satisfies Translation<typeof en>
