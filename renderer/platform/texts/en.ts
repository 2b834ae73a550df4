/**
 * Supplies the English texts for the settings command and for storage failures. `as const` keeps
 * the keys and texts as literal types, which `typeof texts` then passes on to the translations and
 * to `Texts`.
 */
const texts = {
  "command.settings.open": "Open settings",
  "command.category.settings": "Settings",
  "storage.failed.read.title": "Could not load what was saved",
  "storage.failed.read.description": "Nothing has been overwritten. Your changes are saved once it can be read again.",
  "storage.failed.write.title": "Could not save drafts or settings",
  "storage.failed.write.description": "Your changes stay in this window for now. Check that the disk has free space.",
  "storage.failed.memory.description":
    "The browser’s storage is full or switched off. Changes last until you close this page."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  // Merges these keys into the shared interface, so a key added above becomes part of `Texts` too.
  interface Texts extends Readonly<typeof texts> {}
}
