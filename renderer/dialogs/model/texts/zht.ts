/*
 * Gives the traditional Chinese wording for managing models, checked by `satisfies` against the
 * English texts, with the same `{{…}}` placeholders.
 */
import type en from "#renderer/dialogs/model/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "dialog.model.manage.description": "選擇要在模型清單中顯示的模型",
  "dialog.model.manage.provider.toggle": "顯示或隱藏 {{provider}} 的全部模型",
  "dialog.model.manage.noMatch": "沒有符合「{{search}}」的模型",
  "dialog.model.manage.none": "還沒有模型，請先連線至供應商。"
} satisfies Translation<typeof en>
