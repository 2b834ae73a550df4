/*
 * Gives the Simplified Chinese wording for the keys of the English texts, which are imported only
 * as a type, so this import loads nothing at runtime.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/prompt/send/texts/en.ts"

/**
 * `{{name}}` stays exactly as in the English text; only the words around it are translated.
 */
export default {
  "prompt.stopped": "已停止回答",
  "prompt.toast.sendFailed": "消息未发送",
  "prompt.toast.sendFailedInHistory": "消息未发送，清空输入框后按 ↑ 可以找回",
  "prompt.toast.typedKept.title": "你刚才输入的内容还在",
  "prompt.toast.typedKept.description": "清空输入框后按 ↑ 即可找回。",
  "prompt.toast.alreadySent": "这条消息之前已经送达，没有重复发送。",
  "prompt.toast.notReady": "这个项目的模型和助手还没有加载完，请稍后再发送。",
  "prompt.error.worktreeTimeout": "等待了 5 分钟，工作树仍未就绪。",
  "prompt.error.attachmentMissing": "无法读取附件“{{name}}”，请移除后重新添加。",
  "prompt.error.pictureUnreadable": "无法读取图片“{{name}}”，请另存为 JPEG 或 PNG，或改用截图。",
  "prompt.error.tooLarge": "附件合计太大，一次最多发送 75 MB。请把文件放进项目文件夹，再用 @ 引用。",
  "prompt.error.unreachable": "无法连接服务器，请在恢复连接后重新发送。"
} satisfies Translation<typeof en>
