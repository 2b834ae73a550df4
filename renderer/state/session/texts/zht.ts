/*
 * Holds the Traditional Chinese texts for the same keys as the English file, with wording of its
 * own rather than converted characters.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/state/session/texts/en.ts"

/**
 * The English file is imported only as a type, so the check in `satisfies` costs nothing at run
 * time and doesn't load the English texts.
 */
export default {
  "toast.session.archived.title": "「{{title}}」已封存",
  "toast.session.export.success.title": "對話檔案已備妥",
  "toast.session.export.success.description": "檔案名稱是 {{filename}}。",
  "toast.session.export.failed.title": "無法匯出對話",
  "toast.session.export.failed.description": "請檢查連線後再試一次。",
  "session.share.copy.copied": "已複製連結",
  "session.share.copy.copyLink": "複製連結",
  "toast.session.share.success.title": "已分享對話",
  "toast.session.share.success.description": "連結已複製到剪貼簿。",
  "toast.session.share.failed.title": "無法分享對話",
  "toast.session.share.failed.description": "沒有產生連結，請再試一次。",
  "toast.session.share.copyFailed.title": "無法複製連結",
  "toast.session.unshare.success.title": "已取消分享",
  "toast.session.unshare.success.description": "原本的連結已失效。",
  "toast.session.unshare.failed.title": "無法取消分享",
  "toast.session.unshare.failed.description": "連結仍然有效，請再試一次。"
} satisfies Translation<typeof en>
