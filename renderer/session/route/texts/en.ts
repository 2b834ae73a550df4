/**
 * English texts for the session routes, which also define the keys that the translations are
 * checked against.
 */
const texts = {
  "quorvel.mode.preparing": "Preparing a folder…",
  "session.distribution.failed": "The assistant in {{distro}} isn’t running",
  "session.error.notFound": "This conversation can’t be found",
  "session.error.notFound.description": "It may have been deleted, or belong to another server.",
  "session.error.notFound.moveUnsent": "Move the unsent text to a new conversation",
  "session.error.notFound.closeTab": "Close tab"
} as const
export default texts

/**
 * Adds these keys to the shared `Texts` interface by declaration merging.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
