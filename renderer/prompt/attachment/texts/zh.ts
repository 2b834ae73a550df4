/*
 * Supplies the Simplified Chinese texts for attachments, checked against the type of the English
 * ones. The placeholders in double braces must keep their English names, because the callers fill
 * them in by name. The test of the picture notice expects `prompt.attachment.unseen` word for
 * word.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/prompt/attachment/texts/en.ts"

export default {
  "ui.common.file": "文件",
  "ui.imagePreview.alt": "图片预览",
  "ui.promptInput.removeAttachment": "移除附件“{{name}}”",
  "prompt.context.removeFile": "移除文件“{{name}}”",
  "prompt.attachment.reading": "正在读取…",
  "prompt.attachment.lost": "已丢失，请重新添加",
  "prompt.attachment.unseen": "{{model}} 看不到图片。需要看图时，请换一个模型。",
  "prompt.toast.folderDropped.title": "无法添加文件夹",
  "prompt.toast.folderDropped.description": "请添加其中的文件，或将它作为项目打开。",
  "prompt.toast.pasteUnsupported.title": "无法添加这种文件",
  "prompt.toast.pasteUnsupported.description":
    "可以添加 PDF、Word、Excel、PowerPoint 和文本文件，以及 PNG、JPEG、GIF 和 WebP 图片。其他文件可以放进项目文件夹，再用 @ 引用。",
  "prompt.toast.attachmentDuplicate": "这个文件已经添加过了。",
  "prompt.toast.attachmentFailed": "无法添加“{{name}}”"
} satisfies Translation<typeof en>
