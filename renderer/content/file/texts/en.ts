/**
 * Holds the viewer's English texts, and its type is the pattern the Chinese tables are checked
 * against. `as const` keeps each text as a literal type, so placeholders such as `{{count}}` stay
 * visible to the type checker. A key that is renamed here has to be renamed in those tables too.
 */
const texts = {
  "ui.file.unchanged.one": "{{count}} unchanged line",
  "ui.file.unchanged.other": "{{count}} unchanged lines",
  "ui.file.moreUnchanged": "More unchanged lines may follow",
  "ui.file.expandAll": "Expand all",
  "ui.file.expandLine": "Show the whole line",
  "ui.file.expandUnchanged": "Show unchanged lines",
  "ui.file.lines": "Lines. ↑ ↓ select, Enter comments",
  "ui.file.noNewline": "No line break at the end of the file",
  "ui.fileSearch.placeholder": "Find in file",
  "ui.fileSearch.previousMatch": "Previous match",
  "ui.fileSearch.nextMatch": "Next match",
  "ui.fileSearch.close": "Close find",
  "ui.fileMedia.kind.image": "image",
  "ui.fileMedia.kind.audio": "audio file",
  "ui.fileMedia.state.removed": "This {{kind}} was deleted",
  "ui.fileMedia.state.loading": "Loading the {{kind}}…",
  "ui.fileMedia.state.error": "Couldn’t load the {{kind}}.",
  "ui.fileMedia.state.unavailable": "This {{kind}} can’t be previewed",
  "ui.fileMedia.binary.title": "Binary file",
  "ui.fileMedia.binary.description.default": "This file can’t be shown as text.",
  "ui.fileMedia.binary.description.path": "{{path}} is a binary file and can’t be shown as text."
} as const
export default texts

/**
 * Declaration merging adds these keys to the shared `Texts` interface, so a new entry above needs
 * no second declaration.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
