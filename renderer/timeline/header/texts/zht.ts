import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/header/texts/en.ts"

export default {
  "session.rename.label": "對話標題",
  "session.rename.failed.title": "無法重新命名對話",
  "session.delete.failed.title": "無法刪除對話",
  "session.share.popover.title": "透過連結分享",
  "session.share.popover.description.shared": "任何人取得連結都可以檢視這個對話。",
  "session.share.popover.description.unshared": "發布後，任何人取得連結都可以檢視這個對話。",
  "session.share.action.share": "分享",
  "session.share.action.publish": "發布連結",
  "session.share.action.publishing": "正在發布…",
  "session.share.action.unpublish": "停止分享",
  "session.share.action.unpublishing": "正在停止分享…",
  "session.share.action.view": "開啟連結"
} satisfies Translation<typeof en>
