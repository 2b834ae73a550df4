const texts = {
  "session.delete.title": "Delete this conversation?",
  "session.delete.confirm": "All its messages will be deleted for good.",
  "session.delete.confirm.project":
    "All its messages will be deleted for good. The files of the project stay as they are.",
  "session.delete.files": "Its files won’t be deleted. They stay in their folder.",
  "session.delete.folder": "Folder",
  "session.delete.button": "Delete conversation"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
