import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/composer/texts/en.ts"

export default {
  "prompt.loading": "正在載入你寫過的內容…",
  "session.child.promptDisabled": "這是子助手的對話，無法在這裡傳送訊息。",
  "session.child.backToParent": "返回主對話"
} satisfies Translation<typeof en>
