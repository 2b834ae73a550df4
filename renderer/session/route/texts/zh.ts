/*
 * Simplified Chinese texts for the session routes. English is imported as a type only, to check
 * the translation without loading it.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/route/texts/en.ts"

export default {
  "quorvel.mode.preparing": "正在准备文件夹…",
  "session.distribution.failed": "{{distro}} 中的助手没有运行",
  "session.error.notFound": "找不到这个对话",
  "session.error.notFound.description": "它可能已被删除，或属于另一台服务器。",
  "session.error.notFound.moveUnsent": "把未发送的文字移到新对话",
  "session.error.notFound.closeTab": "关闭标签页"
} satisfies Translation<typeof en>
