/*
 * Supplies the traditional Chinese texts, checked by `satisfies` against the type derived from the
 * English object. English is imported as a type and adds nothing at run time.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/context/texts/en.ts"

/**
 * `{{percent}}` is filled in by the usage ring and must keep its spelling. The note quotes the
 * label of "other", so both need the same word.
 */
export default {
  "context.usage.label": "上下文已用 {{percent}}",
  "context.stats.provider": "供應商",
  "context.stats.model": "模型",
  "context.stats.limit": "上下文上限",
  "context.stats.usage": "已用",
  "context.stats.totalTokens": "token 總數",
  "context.stats.inputTokens": "輸入 token",
  "context.stats.outputTokens": "輸出 token",
  "context.stats.reasoningTokens": "思考 token",
  "context.stats.cacheTokens": "快取 token（讀 / 寫）",
  "context.stats.created": "開始時間",
  "context.stats.lastActivity": "最近活動",
  "context.incomplete": "更早的訊息無法載入，以下內容不完整。",
  "context.breakdown.title": "上下文的組成",
  "context.breakdown.system": "系統",
  "context.breakdown.user": "你",
  "context.breakdown.assistant": "助手",
  "context.breakdown.tool": "工具",
  "context.breakdown.other": "其他",
  "context.breakdown.note": "估算值，「其他」包含內建指示和工具說明",
  "context.systemPrompt.title": "系統提示詞",
  "context.rawMessages.title": "原始訊息",
  "context.export.session": "匯出對話"
} satisfies Translation<typeof en>
