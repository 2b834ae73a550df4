/**
 * Holds the English texts of the link dialog and its error messages; `as const` keeps their keys
 * and literal values in the type that the translations are checked against.
 */
const texts = {
  "deepLink.title": "Open this folder?",
  "deepLink.description":
    "A link asks to open it as a project. That loads the folder’s configuration and runs its plugins, so open only folders that you trust.",
  "deepLink.open": "Open folder",
  "deepLink.refused": "The link was not opened: it must name a folder on this computer by its full path.",
  "deepLink.otherServer": "The link was not opened: this window is connected to another computer."
} as const
export default texts

/**
 * Merges these keys into the shared interface.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
