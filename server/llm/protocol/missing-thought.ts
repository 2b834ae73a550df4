const models = [
  { names: /deepseek-(v4|reasoner)/i, thought: "" },
  // An empty text may count as none there.
  { names: /kimi-k2([.p]5|.*thinking)/i, thought: " " }
]

/**
 * What stands for the thinking of an earlier answer that had none. The servers of these models refuse a conversation
 * in which the field is missing, which an answer of another model never had.
 */
export const missingThought = (modelID: string) => models.find(({ names }) => names.test(modelID))?.thought
