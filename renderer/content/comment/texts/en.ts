/**
 * Holds the English texts for commenting on lines, and the declaration below merges their keys
 * into the shared `Texts` interface. Names in double braces are placeholders, and `as const` keeps
 * the literal types.
 */
const texts = {
  "ui.lineComment.add": "Add a comment",
  "ui.lineComment.placeholder": "What should change here? Type @ to name a file",
  "ui.lineComment.cancel": "Cancel",
  "ui.lineComment.submit": "Comment",
  "ui.lineComment.line": "Line {{line}}",
  "ui.lineComment.lines": "Lines {{from}}–{{to}}",
  "ui.lineComment.oldLine": "Old line {{line}}",
  "ui.lineComment.oldLines": "Old lines {{from}}–{{to}}",
  "ui.lineComment.lost": "Text changed or removed",
  "ui.lineComment.span": "{{from}} – {{to}}"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
