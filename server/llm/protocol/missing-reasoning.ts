const models = [
  { names: /deepseek-(v4|reasoner)/i, reasoning: "" },
  // These servers treat an empty string as a missing field.
  { names: /\bk([3-9]|2([.p]\d+|-\d))\b|kimi-(k2.*thinking|for-coding)|mimo-v\d/i, reasoning: " " }
]

/**
 * Returns what to send as the reasoning of an earlier answer that has none, for example because another model wrote it.
 * The servers of these models refuse a conversation in which the field is missing.
 */
export const missingReasoning = (modelID: string) => models.find(({ names }) => names.test(modelID))?.reasoning
