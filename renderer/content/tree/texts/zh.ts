import type en from "#renderer/content/tree/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "ui.fileTree.label": "文件",
  "ui.fileTree.added": "新增",
  "ui.fileTree.deleted": "已删除",
  "ui.fileTree.modified": "已修改",
  "ui.fileTree.added.short": "增",
  "ui.fileTree.deleted.short": "删",
  "ui.fileTree.modified.short": "改"
} satisfies Translation<typeof en>
