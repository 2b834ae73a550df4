/**
 * Holds the English texts for archiving, exporting and sharing sessions, and is the model for the
 * translations, which are checked against its type. Callers pass values for the placeholders:
 * archiving fills `title` and exporting fills `filename`. Renaming a placeholder therefore means
 * changing its caller and each translation too.
 */
const texts = {
  "toast.session.archived.title": "“{{title}}” is archived",
  "toast.session.export.success.title": "The conversation is ready to save",
  "toast.session.export.success.description": "The file is named {{filename}}.",
  "toast.session.export.failed.title": "Couldn’t export the conversation",
  "toast.session.export.failed.description": "Check the connection and try again.",
  "session.share.copy.copied": "Link copied",
  "session.share.copy.copyLink": "Copy link",
  "toast.session.share.success.title": "Conversation shared",
  "toast.session.share.success.description": "The link is on the clipboard.",
  "toast.session.share.failed.title": "Couldn’t share the conversation",
  "toast.session.share.failed.description": "No link was made. Try again.",
  "toast.session.share.copyFailed.title": "Couldn’t copy the link",
  "toast.session.unshare.success.title": "No longer shared",
  "toast.session.unshare.success.description": "The link no longer opens this conversation.",
  "toast.session.unshare.failed.title": "Couldn’t stop sharing",
  "toast.session.unshare.failed.description": "The link still works. Try again."
} as const
export default texts

/**
 * Declaration merging adds these keys to the shared `Texts` interface, so no central list has to
 * name them.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
