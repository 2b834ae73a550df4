const models = [
  { names: /deepseek-(v4|reasoner)/i, thought: "" },
  // An empty text counts as none there.
  { names: /\bk([3-9]|2([.p]\d+|-\d))\b|kimi-(k2.*thinking|for-coding)|mimo-v\d/i, thought: " " }
]

/**
 * What stands for the thinking of an earlier answer that had none. The servers of these models refuse a conversation
 * in which the field is missing, which an answer of another model never had.
 */
export const missingThought = (modelID: string) => models.find(({ names }) => names.test(modelID))?.thought
