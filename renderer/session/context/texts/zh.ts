/*
 * Supplies the simplified Chinese texts under the same keys as the English ones. Both imports are
 * types only, so loading this language doesn't load the English texts.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/context/texts/en.ts"

/**
 * The browser tests find the title, the export button and the failure notice by these words. The
 * note quotes the label of "other", so the two must change together.
 */
export default {
  "context.usage.label": "上下文已用 {{percent}}",
  "context.stats.provider": "服务商",
  "context.stats.model": "模型",
  "context.stats.limit": "上下文上限",
  "context.stats.usage": "已用",
  "context.stats.totalTokens": "token 总数",
  "context.stats.inputTokens": "输入 token",
  "context.stats.outputTokens": "输出 token",
  "context.stats.reasoningTokens": "思考 token",
  "context.stats.cacheTokens": "缓存 token（读 / 写）",
  "context.stats.created": "开始时间",
  "context.stats.lastActivity": "最近活动",
  "context.incomplete": "更早的消息没能加载，以下内容不完整。",
  "context.breakdown.title": "上下文的构成",
  "context.breakdown.system": "系统",
  "context.breakdown.user": "你",
  "context.breakdown.assistant": "助手",
  "context.breakdown.tool": "工具",
  "context.breakdown.other": "其他",
  "context.breakdown.note": "估算值，“其他”包含内置指令和工具说明",
  "context.systemPrompt.title": "系统提示词",
  "context.rawMessages.title": "原始消息",
  "context.export.session": "导出对话"
} satisfies Translation<typeof en>
