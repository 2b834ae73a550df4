import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/message/texts/en.ts"

export default {
  "ui.message.revertMessage": "撤回到这条消息之前",
  "ui.message.copyMessage": "复制消息",
  "ui.message.attachment.alt": "附件",
  "ui.message.picture.refused": "{{model}} 看不到图片，因为模型服务拒绝了它。可以换一个模型试试。",
  "ui.message.file.refused": "{{model}} 无法直接查看文件，因为模型服务拒绝了它。可以换一个模型试试。",
  "ui.common.showMore": "显示更多"
} satisfies Translation<typeof en>
