/**
 * Holds the English texts of the context views and serves as the model for the other languages,
 * whose objects are checked against its type. The context tab builds some keys at run time from
 * figure names and breakdown kinds, so those key endings must match the names used there.
 */
const texts = {
  "context.usage.label": "Context used: {{percent}}",
  "context.stats.provider": "Provider",
  "context.stats.model": "Model",
  "context.stats.limit": "Context limit",
  "context.stats.usage": "Used",
  "context.stats.totalTokens": "Total tokens",
  "context.stats.inputTokens": "Input tokens",
  "context.stats.outputTokens": "Output tokens",
  "context.stats.reasoningTokens": "Reasoning tokens",
  "context.stats.cacheTokens": "Cached tokens (read / written)",
  "context.stats.created": "Started",
  "context.stats.lastActivity": "Last activity",
  "context.incomplete": "Earlier messages couldn’t be loaded, so what follows is incomplete.",
  "context.breakdown.title": "What the context holds",
  "context.breakdown.system": "System",
  "context.breakdown.user": "You",
  "context.breakdown.assistant": "Assistant",
  "context.breakdown.tool": "Tools",
  "context.breakdown.other": "Other",
  "context.breakdown.note": "An estimate. “Other” includes the built-in instructions and tool descriptions.",
  "context.systemPrompt.title": "System prompt",
  "context.rawMessages.title": "Raw messages",
  "context.export.session": "Export conversation"
} as const
export default texts

/**
 * Merges these keys into the shared Texts interface, so they are known to the type checker
 * wherever that interface is used.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
