import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/composer/texts/en.ts"

export default {
  "prompt.loading": "正在加载你写过的内容…",
  "session.child.promptDisabled": "这是子助手的对话，不能在这里发送消息。",
  "session.child.backToParent": "返回主对话"
} satisfies Translation<typeof en>
