/*
 * Gives the Traditional Chinese wording of the document lists, with the English texts imported
 * only as a type.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/documents/texts/en.ts"

/**
 * A key added to the English texts has to be considered here too, because `satisfies` compares
 * both.
 */
export default {
  "quorvel.sessionDocuments.continue": "繼續編輯",
  "quorvel.sessionDocuments.title": "這個對話的文件",
  "quorvel.sessionDocuments.opened": "已開啟",
  "quorvel.sessionDocuments.openShort": "開啟",
  "quorvel.sessionDocuments.untitled.writing": "寫作文件",
  "quorvel.sessionDocuments.untitled.word": "文字文件",
  "quorvel.sessionDocuments.untitled.latex": "LaTeX 專案",
  "quorvel.sessionDocuments.untitled.review": "審稿專案",
  "quorvel.sessionDocuments.untitled.knowledge": "知識庫",
  "quorvel.sessionDocuments.untitled.documents": "文件"
} satisfies Translation<typeof en>
