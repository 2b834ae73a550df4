/*
 * The Simplified Chinese account texts, checked at compile time against the English table. That
 * table is imported as a type only, so none of its texts are loaded with this one.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/account/texts/en.ts"

export default {
  "quorvel.account": "账户",
  "quorvel.localRuntime": "本地运行",
  "quorvel.webPreview": "网页预览",
  "quorvel.defaultName": "研究者",
  "quorvel.login": "登录",
  "quorvel.logout": "退出登录",
  "quorvel.logout.working": "退出登录会中断助手正在写的回答。",
  "quorvel.logout.failed": "无法退出登录，请再试一次。",
  "quorvel.mode.settings": "设置",
  "quorvel.feedback.action": "反馈问题",
  "quorvel.feedback.title": "反馈问题",
  "quorvel.feedback.description": "用手机扫描二维码，告诉我们你遇到的问题或想要的功能。",
  "quorvel.feedback.qrAlt": "联系我们的二维码"
} satisfies Translation<typeof en>
