/**
 * Supplies the English texts of the model and assistant commands, and the keys from which the
 * translations' type is derived.
 */
const texts = {
  "command.category.model": "Model",
  "command.category.agent": "Assistant",
  "command.model.choose": "Choose model",
  "command.model.choose.description": "Choose the model for the next message",
  "command.model.variant.cycle": "Next thinking level",
  "command.model.variant.cycle.description": "Switch to the model’s next thinking level",
  "command.agent.cycle": "Next assistant",
  "command.agent.cycle.description": "Switch to the next assistant",
  "command.agent.cycle.reverse": "Previous assistant",
  "command.agent.cycle.reverse.description": "Switch to the previous assistant"
} as const
export default texts

/**
 * Merges the keys into the shared interface for the type checker only. A key added above appears
 * there by itself.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
