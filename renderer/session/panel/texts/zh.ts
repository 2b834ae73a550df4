/*
 * Supplies the Simplified Chinese wording for the keys of the English file, which is imported only
 * as a type and so adds nothing at run time.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/panel/texts/en.ts"

/**
 * A placeholder such as `{{count}}` may move within the sentence, but its name must match the
 * English one.
 */
export default {
  "session.panel.reviewAndFiles": "更改与文件",
  "session.panel.tabs": "打开的文件",
  "session.panel.failed": "无法显示此内容。",
  "session.tab.review": "更改",
  "session.tab.context": "上下文",
  "session.review.filesChanged": "{{count}} 项更改",
  "session.files.all": "全部文件",
  "session.files.empty": "项目里还没有文件",
  "session.files.unchanged": "没有可查看的更改",
  "session.files.selectToOpen": "选择一个文件，在这里查看",
  "session.files.blank": "文件是空的，或已不存在",
  "session.files.listFailed": "无法列出文件。",
  "session.files.loadFailed": "无法读取文件：{{reason}}",
  "command.context.open": "查看对话的上下文"
} satisfies Translation<typeof en>
