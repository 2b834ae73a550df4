/**
 * Holds the English group headings and status notes of the palette, and adds their keys to the
 * shared `Texts` interface by declaration merging.
 */
const texts = {
  "palette.group.commands": "Commands",
  "palette.group.sessions": "Conversations",
  "palette.group.files": "Files",
  "palette.searching": "Searching…",
  "palette.empty": "No command, conversation or file matches",
  "palette.noFiles": "No file matches",
  "palette.failed": "The search is incomplete. Check the connection to the server."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
