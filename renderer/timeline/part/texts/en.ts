const texts = {
  "ui.messagePart.compaction": "Summary of the conversation so far",
  "ui.message.copyResponse": "Copy response",
  "ui.message.interrupted": "Interrupted",
  "ui.message.duration.seconds": "{{count}}s",
  "ui.message.duration.minutesSeconds": "{{minutes}}m {{seconds}}s"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
