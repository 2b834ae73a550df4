/*
 * Checks `formatConfigIssue` against the real Chinese dictionary, so a changed translation fails
 * here too. Each row pairs a server message with the expected reason; path and line are the same
 * for all.
 */
import { expect, test } from "vitest"
import { createTranslator, loadDictionary } from "#renderer/kit/language/texts.ts"
import { formatConfigIssue } from "#renderer/sync/server/config-issue.ts"

const chinese = await loadDictionary("zh")
const { t } = createTranslator(
  () => chinese,
  () => "zh"
)

test.each([
  ["Expected string", "应为带引号的文本"],
  ['Expected "manual" | "auto" | "disabled"', '应为 "manual" / "auto" / "disabled"'],
  ["Expected boolean | object", "应为 true / false / 对象 {…}"],
  ["Expected PermissionActionConfig", '应为 "allow" / "deny" / "ask"'],
  ["Expected a value greater than 0", "应为大于 0 的数"],
  ["Expected a value greater than or equal to 0", "应为不小于 0 的数"],
  ['Expected { readonly "type": "local", ... } | object', "这里不能用这个值"],
  ["Missing key", "缺少这一项"],
  ['It is written "permission"', "应写作“permission”"]
])("%s is in Chinese, after the setting and its line", (message, reason) => {
  // The path holds a Chinese name to show that settings are joined with dots and left
  // untranslated.
  expect(formatConfigIssue({ message, path: ["agent", "写作"], line: 3 }, t)).toBe(`第 3 行的 agent.写作：${reason}`)
})
