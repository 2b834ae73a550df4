/*
 * Holds the Traditional Chinese wording for compile failures and the compile log, checked against
 * the type of the English texts, which are not loaded for it.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/failure/texts/en.ts"

/**
 * This is a wording of its own and not a character-by-character conversion of the Simplified one:
 * a log is 記錄 here but 日志 there, and a project is 專案 instead of 项目. Edit both by hand when a
 * message changes, and keep the names in braces.
 */
export default {
  "quorvel.compile.title": "編譯失敗",
  "quorvel.compile.unconfirmedTitle": "無法確認編譯結果",
  "quorvel.compile.submitTitle": "無法開始編譯",
  "quorvel.compile.submit": "編譯服務沒有收到這次請求，請稍後重新編譯。",
  "quorvel.compile.diskFull": "磁碟空間不足，編譯沒有開始。請清理磁碟後重試。",
  "quorvel.compile.status": "編譯可能仍在進行。請稍後重新開啟專案，或重新編譯。",
  "quorvel.compile.cancel": "無法停止編譯，它仍在進行。",
  "quorvel.compile.summary": "錯誤摘要",
  "quorvel.compile.locate": "定位錯誤",
  "quorvel.compile.previous": "上一個錯誤",
  "quorvel.compile.next": "下一個錯誤",
  "quorvel.compile.position": "{{file}} 第 {{line}} 行",
  "quorvel.compile.reason": "可能的原因",
  "quorvel.compile.steps": "可以這樣做",
  "quorvel.compile.unknown": "這不是常見的錯誤，可以從完整記錄中的第一處錯誤查起。",
  "quorvel.compile.loading": "正在載入記錄…",
  "quorvel.compile.unavailable": "無法載入記錄。",
  "quorvel.compile.fullLog": "檢視完整記錄",
  "quorvel.compile.aiFix": "請助手修復",
  "quorvel.compile.fixSending": "正在傳送…",
  "quorvel.compile.fixSent": "已交給助手",
  "quorvel.compile.fixFailed": "請求沒有傳給助手，請再試一次。",
  "quorvel.compile.fixRequest": "請修復這次 LaTeX 編譯錯誤，更動盡量小。",
  "quorvel.latex.log": "編譯記錄",
  "quorvel.latex.logEmpty": "還沒有記錄。",
  "quorvel.latex.copyLog": "複製記錄",
  "quorvel.latex.logCopied": "已複製記錄",
  "quorvel.latex.logCopyFailed": "無法複製，請選取文字後手動複製。"
} satisfies Translation<typeof en>
