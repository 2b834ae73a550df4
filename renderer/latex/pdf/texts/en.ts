/**
 * Holds the English texts of the PDF view and adds their keys to the shared `Texts` type.
 */
const texts = {
  "quorvel.latex.preview": "PDF preview",
  "quorvel.latex.pdfFailed": "Couldn’t open the PDF. Compile again.",
  "quorvel.latex.syncHint": "Double-click or press Enter to go to the source"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
