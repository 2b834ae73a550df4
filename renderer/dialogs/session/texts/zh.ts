import type en from "#renderer/dialogs/session/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "session.delete.title": "删除这个对话？",
  "session.delete.confirm": "对话中的全部消息将被删除，无法恢复。",
  "session.delete.confirm.project": "对话中的全部消息将被删除，无法恢复。项目里的文件不受影响。",
  "session.delete.files": "这个对话的文件不会删除，会留在对话文件夹里。",
  "session.delete.folder": "文件夹",
  "session.delete.button": "删除对话"
} satisfies Translation<typeof en>
