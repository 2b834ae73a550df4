const texts = {
  "ui.messagePart.compaction": "Summary of the conversation so far",
  "ui.messagePart.snapshot.saving":
    "Saving the state of the folder first, so that this can be undone. With much data, it takes a while.",
  "ui.messagePart.snapshot.failed":
    "The state of the folder could not be saved, so undo can’t bring back what this step changes.",
  "ui.messagePart.snapshot.unsaved":
    "Undo can’t bring back what this step changes in {{names}}: too large, unreadable, being written, only in the cloud, or no room on the disk for a copy.",
  "ui.messagePart.waitsFor": "This file can change once a command has ended that may run it: {{command}}",
  "ui.message.copyResponse": "Copy response",
  "ui.message.interrupted": "Interrupted",
  "ui.message.duration.seconds": "{{count}}s",
  "ui.message.duration.minutesSeconds": "{{minutes}}m {{seconds}}s"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
