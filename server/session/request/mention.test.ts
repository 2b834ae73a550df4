import { assert, it } from "@effect/vitest"
import { mentionsIn, readingsOf } from "#server/session/request/mention.ts"

it.each([
  ["See @a.tex, @../b/c.d.md and @a.tex.", ["a.tex", "../b/c.d.md"]],
  ["li@example.org `@code` @ alone", []],
  ["请看@论文.tex 和 @~/笔记/.草稿", ["论文.tex", "~/笔记/.草稿"]]
])("finds the names in %j", (text, names) => assert.deepStrictEqual(mentionsIn(text), names))

it("lets a name end at a Chinese sign, but first takes the sign for a part of it", () =>
  assert.deepStrictEqual(readingsOf("论文（终稿）.tex，请改"), [
    "论文（终稿）.tex，请改",
    "论文（终稿）.tex",
    "论文（终稿"
  ]))
