/*
 * Holds the viewer's texts in Simplified Chinese, checked against the English table. That table is
 * imported only as a type, so this module doesn't load it at runtime.
 */
import type en from "#renderer/content/file/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * There is no `unchanged.one`, as Chinese has a single plural category: a count of 1 also takes
 * the `other` form.
 */
export default {
  "ui.file.unchanged.other": "{{count}} 行未改动",
  "ui.file.moreUnchanged": "可能还有未改动的内容",
  "ui.file.expandAll": "全部展开",
  "ui.file.expandLine": "显示整行",
  "ui.file.expandUnchanged": "展开未改动的行",
  "ui.file.lines": "用 ↑ ↓ 选择行，按 Enter 添加批注",
  "ui.file.noNewline": "文件末尾没有换行",
  "ui.fileSearch.placeholder": "在文件中查找",
  "ui.fileSearch.previousMatch": "上一处",
  "ui.fileSearch.nextMatch": "下一处",
  "ui.fileSearch.close": "关闭查找",
  "ui.fileMedia.kind.image": "图片",
  "ui.fileMedia.kind.audio": "音频",
  "ui.fileMedia.state.removed": "{{kind}}已删除",
  "ui.fileMedia.state.loading": "正在加载{{kind}}…",
  "ui.fileMedia.state.error": "无法加载{{kind}}。",
  "ui.fileMedia.state.unavailable": "无法预览此{{kind}}",
  "ui.fileMedia.binary.title": "二进制文件",
  "ui.fileMedia.binary.description.default": "这个文件无法以文本显示。",
  "ui.fileMedia.binary.description.path": "{{path}} 是二进制文件，无法以文本显示。"
} satisfies Translation<typeof en>
