/*
 * Gives the simplified Chinese wording for managing models, checked by `satisfies` against the
 * English texts, with the same `{{…}}` placeholders.
 */
import type en from "#renderer/dialogs/model/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "dialog.model.manage.description": "选择要在模型列表中显示的模型",
  "dialog.model.manage.provider.toggle": "显示或隐藏 {{provider}} 的全部模型",
  "dialog.model.manage.noMatch": "没有与“{{search}}”匹配的模型",
  "dialog.model.manage.none": "还没有模型，请先连接服务商。"
} satisfies Translation<typeof en>
