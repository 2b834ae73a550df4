/*
 * Holds the traditional Chinese texts, checked against the English ones by `satisfies`.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/welcome/texts/en.ts"

/**
 * Noon and afternoon share one greeting. A character without an entry in strokes.ts would turn its
 * greeting into plain text.
 */
export default {
  "quorvel.brand": "Quorvel",
  "quorvel.entry.welcome": "歡迎使用 Quorvel",
  "quorvel.entry.night": "夜深了",
  "quorvel.entry.morning": "早安",
  "quorvel.entry.noon": "午安",
  "quorvel.entry.afternoon": "午安",
  "quorvel.entry.evening": "晚安",
  "quorvel.entry.line": "查文獻、理思路、改稿子，陪你一起寫。",
  "quorvel.entry.login": "開始使用",
  "quorvel.loggingIn": "正在準備…",
  "quorvel.login.failed": "沒有完成，請再試一次。",
  "quorvel.login.lost": "登入已失效，請重新登入。對話和檔案都還在。"
} satisfies Translation<typeof en>
