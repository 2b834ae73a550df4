/*
 * The Traditional Chinese account texts, with wording of their own and not just converted
 * characters. A change to the English keys shows up here as a type error.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/account/texts/en.ts"

export default {
  "quorvel.account": "帳戶",
  "quorvel.localRuntime": "本機執行",
  "quorvel.webPreview": "網頁預覽",
  "quorvel.defaultName": "研究者",
  "quorvel.login": "登入",
  "quorvel.logout": "登出",
  "quorvel.logout.working": "登出會中斷助手正在寫的回答。",
  "quorvel.logout.failed": "無法登出，請再試一次。",
  "quorvel.mode.settings": "設定",
  "quorvel.feedback.action": "意見回饋",
  "quorvel.feedback.title": "意見回饋",
  "quorvel.feedback.description": "用手機掃描 QR 碼，告訴我們你遇到的問題或想要的功能。",
  "quorvel.feedback.qrAlt": "聯絡我們的 QR 碼"
} satisfies Translation<typeof en>
