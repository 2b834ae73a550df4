/**
 * Holds the English texts of the fork dialog and its command. The module declaration below merges
 * their keys into the shared Texts interface, so other code sees them typed.
 */
const texts = {
  "command.session.fork": "Continue from an earlier message",
  "command.session.fork.description": "Choose the message from which a new conversation goes on",
  "dialog.fork.description":
    "The new conversation keeps what came before the message, and lets you edit it. Files stay as they are.",
  "dialog.fork.empty": "No message to continue from yet",
  "dialog.fork.earlier": "Load earlier messages"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
