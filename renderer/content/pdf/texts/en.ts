/**
 * Holds the English texts of the PDF view and merges their keys into `Texts`.
 */
const texts = {
  "pdf.pages": "PDF pages",
  "pdf.page": "Page {{number}}",
  "pdf.pageFailed": "Couldn’t show this page."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
