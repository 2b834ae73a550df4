/*
 * Supplies the Simplified Chinese texts about interjections, checked at compile time against the
 * English ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/shell/events/texts/en.ts"

/**
 * The shell's event tests expect several of these texts word for word, so a new wording has to be
 * repeated there.
 */
export default {
  "quorvel.interjection.busy": "上一条插话仍在发送，请稍候",
  "quorvel.interjection.textOnly": "会议插话暂仅支持文字；附件请在讨论结束后交给 Agent 处理",
  "quorvel.interjection.elsewhere": "请先切回召开本场圆桌的主会话，再发送插话",
  "quorvel.interjection.length": "圆桌插话需要 1–2000 个字符",
  "quorvel.interjection.note": "圆桌插话 · {{status}}",
  "quorvel.interjection.sending": "发送中",
  "quorvel.interjection.unconfirmed": "发送结果未确认，请核对会议记录；未自动重试",
  "quorvel.interjection.accepted": "已接收，将在讨论中回应",
  "quorvel.interjection.queued": "已排队，等待讨论处理",
  "quorvel.interjection.refused": "未接收，讨论可能已结束",
  "quorvel.interjection.unrecorded": "{{status}}；聊天记录状态更新失败"
} satisfies Translation<typeof en>
