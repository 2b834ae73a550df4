import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/message/texts/en.ts"

export default {
  "ui.message.revertMessage": "復原到這則訊息之前",
  "ui.message.copyMessage": "複製訊息",
  "ui.message.attachment.alt": "附件",
  "ui.message.picture.refused": "{{model}} 看不到圖片，因為模型服務拒絕了它。可以換一個模型試試。",
  "ui.message.file.refused": "{{model}} 無法直接檢視檔案，因為模型服務拒絕了它。可以換一個模型試試。",
  "ui.common.showMore": "顯示更多"
} satisfies Translation<typeof en>
