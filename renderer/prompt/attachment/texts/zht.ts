/*
 * Holds the Traditional Chinese texts for adding, reading and removing attachments. The English
 * texts are imported only as a type, so `satisfies` can check this object against them at compile
 * time while nothing of them is loaded at run time. Names in double braces mark values that are
 * filled in later, so they must stay as written.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/prompt/attachment/texts/en.ts"

export default {
  "ui.common.file": "檔案",
  "ui.imagePreview.alt": "圖片預覽",
  "ui.promptInput.removeAttachment": "移除附件「{{name}}」",
  "prompt.context.removeFile": "移除檔案「{{name}}」",
  "prompt.attachment.reading": "正在讀取…",
  "prompt.attachment.lost": "已遺失，請重新加入",
  "prompt.attachment.unseen": "{{model}} 看不到圖片。需要看圖時，請換一個模型。",
  "prompt.toast.folderDropped.title": "無法加入資料夾",
  "prompt.toast.folderDropped.description": "請加入其中的檔案，或將它作為專案開啟。",
  "prompt.toast.pasteUnsupported.title": "無法加入這種檔案",
  "prompt.toast.pasteUnsupported.description":
    "可以加入 PDF、Word、Excel、PowerPoint 和文字檔，以及 PNG、JPEG、GIF 和 WebP 圖片。其他檔案可以放進專案資料夾，再用 @ 引用。",
  "prompt.toast.attachmentDuplicate": "這個檔案已經加入過了。",
  "prompt.toast.attachmentFailed": "無法加入「{{name}}」"
} satisfies Translation<typeof en>
