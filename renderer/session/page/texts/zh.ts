import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/page/texts/en.ts"

export default {
  "session.page.loading": "正在加载对话…",
  "session.page.loadFailed": "无法加载对话：{{reason}}",
  "quorvel.sessions.retry": "重试",
  "session.page.views": "显示内容",
  "session.tab.session": "对话"
} satisfies Translation<typeof en>
