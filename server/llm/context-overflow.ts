// Recognises a provider's error message which says that the conversation exceeds the model's context window.

const overflowPatterns = [
  /prompt is too long/i,
  /request_too_large/i,
  /input is too long for requested model/i,
  /exceeds the context window/i,
  /exceeds (?:the )?(?:model'?s )?maximum context length(?: of [\d,]+ tokens?|\s*\([\d,]+\))/i,
  /input token count.*exceeds the maximum/i,
  /tokens in request more than max tokens allowed/i,
  /maximum prompt length is \d+/i,
  /reduce the length of the messages/i,
  /maximum context length is \d+ tokens/i,
  /exceeds (?:the )?maximum allowed input length of [\d,]+ tokens?/i,
  /input \(\d+ tokens\) is longer than the model'?s context length \(\d+ tokens\)/i,
  // Without a unit, because files, pictures and requests have limits too.
  /exceeds the limit of [\d,]{4,}(?! ?(?!tokens)[a-z\d])/i,
  /exceeds the available context size/i,
  /greater than the context length/i,
  /context window exceeds limit/i,
  /exceeded model token limit/i,
  /context[_ ]length[_ ]exceeded/i,
  /request entity too large/i,
  /context length (?:is|of) only \d+ tokens/i,
  /input length.*exceeds.*context length/i,
  /prompt too long; exceeded (?:max )?context length/i,
  /too large for model with \d+ maximum context length/i,
  /prompt has [\d,]+ tokens?, but the configured context size is [\d,]+ tokens?/i,
  /model_context_window_exceeded/i,
  /too many tokens/i,
  /token limit exceeded/i,
  /range of input length should be \[/i,
  /prompt (?:exceeds max length|超长)/i,
  /prompt_tokens .*must be less than max_seq_len/i,
  /input length \d+ exceeds the maximum length/i,
  /exceed max message tokens/i,
  /`inputs` (tokens \+ `max_new_tokens` must be <=|must have less than) \d+/i
]

/**
 * Only these wordings state the length. Other numbers near it are error codes, the excess ("by 1234 tokens") or the
 * request IDs that relays append.
 */
const windowPatterns = [
  // LM Studio: "the context length (n_keep: 5000>= n_ctx: 4096)".
  /\bn_ctx\W*(\d+)/,
  /context (?:length|size|window) (?:is|of)(?: only)? (\d[\d,]*)\b/i,
  /context (?:length|size|window) \((\d[\d,]*) tokens\)/i,
  /with (\d[\d,]*) maximum context length/i,
  /model token limit: (\d+)/i
]

/** Returns the length of the context window in tokens, if the message names it. */
export function windowIn(text: string) {
  const tokens = windowPatterns.map((pattern) => pattern.exec(text)?.[1]).find(Boolean)
  return tokens === undefined ? undefined : Number(tokens.replaceAll(",", ""))
}

/** "Too many tokens" can also mean a limit of tokens per minute or day. */
const rateLimitPatterns = [
  /^(throttling error|service unavailable):/i,
  /rate limit/i,
  /too many requests/i,
  /please wait|\bper (minute|hour|day)\b|\b(hourly|daily|monthly)\b/i
]

export const isContextOverflow = (text: string) =>
  overflowPatterns.some((pattern) => pattern.test(text)) && !rateLimitPatterns.some((pattern) => pattern.test(text))
