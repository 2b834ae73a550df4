/*
 * Gives the same texts in Simplified Chinese, checked against the English type.
 */
import type en from "#renderer/dialogs/directory/dialog/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * The file label begins the folder label, and the tests find the button by that.
 */
export default {
  "dialog.directory.action.selectFolder": "选择文件夹",
  "dialog.directory.action.selectFile": "选择文件",
  "dialog.directory.group.projects": "项目",
  "dialog.directory.group.folders": "文件夹",
  "dialog.directory.path": "输入路径或名称",
  "dialog.directory.parent": "上一级",
  "dialog.directory.home": "主文件夹",
  "dialog.directory.failed": "无法打开这个文件夹，请检查路径。",
  "dialog.directory.empty": "这个文件夹是空的",
  "dialog.directory.noFolders": "这里没有子文件夹"
} satisfies Translation<typeof en>
