/*
 * Holds the texts in traditional Chinese, which the compiler checks against a type derived from
 * the English ones.
 */
import type en from "#renderer/content/markdown/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "ui.citation.source": "來源",
  "ui.citation.open": "開啟來源",
  "ui.citation.library": "知識庫：{{name}}",
  "ui.markdown.image.load": "從 {{host}} 載入圖片",
  "ui.markdown.image.failed": "無法從 {{host}} 載入圖片，按一下重試"
} satisfies Translation<typeof en>
