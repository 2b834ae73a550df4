import { expect, test } from "vitest"
import { createTranslator } from "#renderer/kit/language/texts.ts"
import { serverCommandRow, translateRow } from "#renderer/prompt/editor/suggestion/suggestion-rows.ts"
import chinese from "#renderer/prompt/editor/texts/zh.ts"
import skill from "../../../../desktop/plugin/skills/academic-browser/SKILL.md?raw"

test("the built-in skill is described in the user's language", () => {
  const description = /^description: (.*)$/m.exec(skill)?.[1]
  const row = serverCommandRow({ name: "academic-browser", description, source: "skill", template: "", hints: [] })
  const { t } = createTranslator(
    () => chinese,
    () => "zh"
  )
  expect(translateRow(row, t).description).toBe("查找、核对和下载学术文献")
})
