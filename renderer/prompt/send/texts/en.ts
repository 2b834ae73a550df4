/**
 * Holds the English wording for what happens when a prompt is sent or stopped, looked up by key.
 * The 5 minutes are typed by hand and match `TIMEOUT_MS` in worktree.ts (5 * 60_000 ms), so both
 * must change together.
 */
const texts = {
  "prompt.stopped": "Answer stopped",
  "prompt.toast.sendFailed": "Message not sent",
  "prompt.toast.sendFailedInHistory": "Not sent. Empty the box and press ↑ to get it back",
  "prompt.toast.typedKept.title": "What you had typed is kept",
  "prompt.toast.typedKept.description": "Empty the message box and press ↑ to get it back.",
  "prompt.toast.alreadySent": "This message had already arrived, so it wasn’t sent again.",
  "prompt.toast.notReady": "The models and assistants of this project haven’t loaded yet. Send again in a moment.",
  "prompt.error.worktreeTimeout": "The worktree wasn’t ready after 5 minutes.",
  "prompt.error.attachmentMissing": "Can’t read “{{name}}”. Remove it and attach it again.",
  "prompt.error.pictureUnreadable":
    "Can’t read the picture “{{name}}”. Save it as JPEG or PNG, or attach a screenshot of it.",
  "prompt.error.tooLarge":
    "Together the attachments are too large: up to 75 MB can be sent. Put the files in the project folder and mention them with @.",
  "prompt.error.unreachable": "Can’t reach the server. Send again once it is back."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  // Merges these keys into the shared `Texts`. `as const` keeps each wording as a literal type, so
  // merging the same key elsewhere with different words fails to compile.
  interface Texts extends Readonly<typeof texts> {}
}
