/*
 * Gives the Simplified Chinese wording of the document lists, with the English texts imported only
 * as a type.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/documents/texts/en.ts"

/**
 * `satisfies` checks the object against the English keys without widening its own type.
 */
export default {
  "quorvel.sessionDocuments.continue": "继续编辑",
  "quorvel.sessionDocuments.title": "这个对话的文档",
  "quorvel.sessionDocuments.opened": "已打开",
  "quorvel.sessionDocuments.openShort": "打开",
  "quorvel.sessionDocuments.untitled.writing": "写作文档",
  "quorvel.sessionDocuments.untitled.word": "文字文档",
  "quorvel.sessionDocuments.untitled.latex": "LaTeX 项目",
  "quorvel.sessionDocuments.untitled.review": "审稿项目",
  "quorvel.sessionDocuments.untitled.knowledge": "知识库",
  "quorvel.sessionDocuments.untitled.documents": "文档"
} satisfies Translation<typeof en>
