import { assert, it } from "@effect/vitest"
import { readingsOf } from "#server/config/markdown/template.ts"
import { mentionsIn } from "#server/session/request/mention.ts"

it.each([
  ["See @a.tex, @../b/c.d.md and @a.tex.", ["a.tex", "../b/c.d.md"]],
  ["li@example.org `@code` @ alone", []],
  ["请看@论文.tex 和 @~/笔记/.草稿", ["论文.tex", "~/笔记/.草稿"]]
])("finds the names in %j", (text, names) => assert.deepStrictEqual(mentionsIn(text), names))

it.each([
  ["论文（终稿）.tex，请改", ["论文（终稿）.tex，请改", "论文（终稿）.tex", "论文（终稿"]],
  ["引言.tex的第一段", ["引言.tex的第一段", "引言.tex"]],
  ["general帮我找图2", ["general帮我找图2", "general"]],
  ["图2说明.tex", ["图2说明.tex"]]
])("takes all of %j for a name, and then less", (text, readings) => assert.deepStrictEqual(readingsOf(text), readings))
