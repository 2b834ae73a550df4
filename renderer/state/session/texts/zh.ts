/*
 * Holds the Simplified Chinese texts for archiving, exporting and sharing sessions, under the same
 * keys as the English ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/state/session/texts/en.ts"

/**
 * `satisfies` checks the object against the English texts. Names in double braces must stay
 * untranslated, because callers pass their values as `title` and `filename`.
 */
export default {
  "toast.session.archived.title": "“{{title}}”已归档",
  "toast.session.export.success.title": "对话文件已备好",
  "toast.session.export.success.description": "文件名是 {{filename}}。",
  "toast.session.export.failed.title": "无法导出对话",
  "toast.session.export.failed.description": "请检查连接后重试。",
  "session.share.copy.copied": "已复制链接",
  "session.share.copy.copyLink": "复制链接",
  "toast.session.share.success.title": "已分享对话",
  "toast.session.share.success.description": "链接已复制到剪贴板。",
  "toast.session.share.failed.title": "无法分享对话",
  "toast.session.share.failed.description": "没有生成链接，请重试。",
  "toast.session.share.copyFailed.title": "无法复制链接",
  "toast.session.unshare.success.title": "已取消分享",
  "toast.session.unshare.success.description": "原来的链接已失效。",
  "toast.session.unshare.failed.title": "无法取消分享",
  "toast.session.unshare.failed.description": "链接仍然有效，请重试。"
} satisfies Translation<typeof en>
