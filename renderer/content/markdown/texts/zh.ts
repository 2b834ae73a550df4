/*
 * Holds the texts in simplified Chinese, which the compiler checks against a type derived from the
 * English ones.
 */
import type en from "#renderer/content/markdown/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "ui.citation.source": "来源",
  "ui.citation.open": "打开来源",
  "ui.citation.library": "知识库：{{name}}",
  "ui.markdown.image.load": "从 {{host}} 加载图片",
  "ui.markdown.image.failed": "无法从 {{host}} 加载图片，点击重试"
} satisfies Translation<typeof en>
