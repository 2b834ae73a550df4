/*
 * Supplies the Simplified Chinese texts of the same commands. `satisfies` checks them against a
 * type derived from the English texts, which are imported as a type and so aren't loaded here.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/prompt/composer/texts/en.ts"

export default {
  "command.category.model": "模型",
  "command.category.agent": "助手",
  "command.model.choose": "选择模型",
  "command.model.choose.description": "选择下一条消息使用的模型",
  "command.model.variant.cycle": "切换思考强度",
  "command.model.variant.cycle.description": "切换到当前模型的下一档思考强度",
  "command.agent.cycle": "下一个助手",
  "command.agent.cycle.description": "切换到下一个助手",
  "command.agent.cycle.reverse": "上一个助手",
  "command.agent.cycle.reverse.description": "切换到上一个助手"
} satisfies Translation<typeof en>
