import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/page/texts/en.ts"

export default {
  "session.page.loading": "正在載入對話…",
  "session.page.loadFailed": "無法載入對話：{{reason}}",
  "quorvel.sessions.retry": "重試",
  "session.page.views": "顯示內容",
  "session.tab.session": "對話"
} satisfies Translation<typeof en>
