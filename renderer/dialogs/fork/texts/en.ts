const texts = {
  "command.session.fork": "Fork from a message",
  "command.session.fork.description": "Go on from an earlier message in a new conversation",
  "dialog.fork.description":
    "The new conversation keeps what came before the message, and lets you edit it. Files stay as they are.",
  "dialog.fork.empty": "No message to fork from yet",
  "dialog.fork.earlier": "Load earlier messages"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
