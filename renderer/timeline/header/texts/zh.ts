import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/header/texts/en.ts"

export default {
  "session.rename.label": "对话标题",
  "session.rename.failed.title": "无法重命名对话",
  "session.delete.failed.title": "无法删除对话",
  "session.share.popover.title": "通过链接分享",
  "session.share.popover.description.shared": "任何人拿到链接都可以查看这个对话。",
  "session.share.popover.description.unshared": "发布后，任何人拿到链接都可以查看这个对话。",
  "session.share.action.share": "分享",
  "session.share.action.publish": "发布链接",
  "session.share.action.publishing": "正在发布…",
  "session.share.action.unpublish": "停止分享",
  "session.share.action.unpublishing": "正在停止分享…",
  "session.share.action.view": "打开链接"
} satisfies Translation<typeof en>
