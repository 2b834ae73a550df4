const texts = {
  "session.rename.label": "Title of the conversation",
  "session.rename.failed.title": "Could not rename the conversation",
  "session.delete.failed.title": "Could not delete the conversation",
  "session.share.popover.title": "Share by link",
  "session.share.popover.description.shared": "Anyone with the link can read this conversation.",
  "session.share.popover.description.unshared": "Once published, anyone with the link can read this conversation.",
  "session.share.action.share": "Share",
  "session.share.action.publish": "Publish",
  "session.share.action.publishing": "Publishing…",
  "session.share.action.unpublish": "Unpublish",
  "session.share.action.unpublishing": "Unpublishing…",
  "session.share.action.view": "Open link"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
