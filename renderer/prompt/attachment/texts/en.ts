/**
 * Supplies the English texts for attachments, context items, the image preview and the messages
 * about files that can't be added. Names in double braces are filled in by the callers of `t`,
 * which pass `name` or `model`, so renaming one here means changing its caller and the
 * translations.
 */
const texts = {
  "ui.common.file": "File",
  "ui.imagePreview.alt": "Image preview",
  "ui.promptInput.removeAttachment": "Remove attachment “{{name}}”",
  "prompt.context.removeFile": "Remove file “{{name}}”",
  "prompt.attachment.reading": "Reading…",
  "prompt.attachment.lost": "Missing, attach it again",
  "prompt.attachment.unseen": "{{model}} can’t see pictures. Choose another model if it needs to.",
  "prompt.toast.folderDropped.title": "A folder can’t be attached",
  "prompt.toast.folderDropped.description": "Attach the files in it, or open it as a project.",
  "prompt.toast.pasteUnsupported.title": "This kind of file can’t be attached",
  "prompt.toast.pasteUnsupported.description":
    "Attach pictures (PNG, JPEG, GIF, WebP), or PDF, Word, Excel, PowerPoint and text files. Put other files in the project folder and mention them with @.",
  "prompt.toast.attachmentDuplicate": "This file is already attached.",
  "prompt.toast.attachmentFailed": "Could not attach “{{name}}”"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  // Adds these keys to the same `Texts` interface that other text files extend, so a key must not
  // clash with one of theirs.
  interface Texts extends Readonly<typeof texts> {}
}
