/*
 * Supplies the Simplified Chinese texts for the keys of the English file, which is imported only
 * as a type. `satisfies` has the compiler check them against it.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/platform/texts/en.ts"

export default {
  "command.settings.open": "打开设置",
  "command.category.settings": "设置",
  "storage.failed.read.title": "无法读取已保存的内容",
  "storage.failed.read.description": "原有内容没有被覆盖。恢复读取后会保存你的更改。",
  "storage.failed.write.title": "无法保存草稿或设置",
  "storage.failed.write.description": "更改暂时保留在此窗口中，请检查磁盘是否还有空间。",
  "storage.failed.memory.description": "浏览器存储已满或被禁用，更改只保留到页面关闭。"
} satisfies Translation<typeof en>
