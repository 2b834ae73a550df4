/**
 * Holds the English texts by key, with gaps in double braces for values, and adds their keys to
 * the shared Texts type.
 */
const texts = {
  "ui.citation.source": "Source",
  "ui.citation.open": "Open the source",
  "ui.citation.library": "Library: {{name}}",
  "ui.markdown.image.load": "Load image from {{host}}",
  "ui.markdown.image.failed": "Couldn’t load the image from {{host}}. Try again"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
