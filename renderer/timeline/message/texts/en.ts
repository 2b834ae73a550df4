const texts = {
  "ui.message.revertMessage": "Undo from this message on",
  "ui.message.copyMessage": "Copy message",
  "ui.message.attachment.alt": "Attachment",
  "ui.message.picture.refused": "{{model}} can’t see the picture, because the service refused it. Try another model.",
  "ui.message.file.refused": "{{model}} can’t see the file itself, because the service refused it. Try another model.",
  "ui.common.showMore": "Show more"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
