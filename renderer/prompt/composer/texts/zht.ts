/*
 * Supplies the Traditional Chinese texts of the same commands. The wording differs too, as in 助理
 * for 助手, so converting the characters of the Simplified texts wouldn't give the same result.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/prompt/composer/texts/en.ts"

export default {
  "command.category.model": "模型",
  "command.category.agent": "助理",
  "command.model.choose": "選擇模型",
  "command.model.choose.description": "選擇下一則訊息使用的模型",
  "command.model.variant.cycle": "切換思考強度",
  "command.model.variant.cycle.description": "切換到目前模型的下一級思考強度",
  "command.agent.cycle": "下一個助理",
  "command.agent.cycle.description": "切換到下一個助理",
  "command.agent.cycle.reverse": "上一個助理",
  "command.agent.cycle.reverse.description": "切換到上一個助理"
} satisfies Translation<typeof en>
