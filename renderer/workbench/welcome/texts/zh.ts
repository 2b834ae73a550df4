/*
 * Holds the simplified Chinese texts, checked against the English ones by `satisfies`.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/welcome/texts/en.ts"

/**
 * Each character of the five greetings needs an entry in strokes.ts, or that greeting appears as
 * plain text.
 */
export default {
  "quorvel.brand": "Quorvel",
  "quorvel.entry.welcome": "欢迎使用 Quorvel",
  "quorvel.entry.night": "夜深了",
  "quorvel.entry.morning": "早上好",
  "quorvel.entry.noon": "中午好",
  "quorvel.entry.afternoon": "下午好",
  "quorvel.entry.evening": "晚上好",
  "quorvel.entry.line": "查文献、理思路、改稿子，和你一起写。",
  "quorvel.entry.login": "开始使用",
  "quorvel.loggingIn": "正在准备…",
  "quorvel.login.failed": "没有完成，请再试一次。",
  "quorvel.login.lost": "登录已失效，请重新登录。对话和文件都还在。"
} satisfies Translation<typeof en>
