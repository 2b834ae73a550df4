/*
 * Checks how `applyDraftChange` settles two windows' changes to one draft. Each row gives the
 * draft that both began with, this window's new one and the stored one, then the text that must
 * stand and the texts that must be kept in `displaced`.
 */
import { expect, test } from "vitest"
import { applyDraftChange } from "#common/page-store/draft-change.ts"

const draft = (content: string, rest: object = {}) => ({ prompt: [{ type: "text", content }], mode: "normal", ...rest })
const image = { type: "image", blob: { id: "1" } }
const textOf = ({ prompt }: ReturnType<typeof draft>) => prompt.map(({ content }) => content ?? "图").join()

// Where the picture was being stored, its blob id differs between the first and the third draft.
// That isn't a change, so the emptied draft wins and nothing is displaced.
test.for([
  ["only the other window has written", draft("甲"), draft("甲", { cursor: 1 }), draft("甲乙"), "甲乙", []],
  ["only this one has", draft("甲"), draft("甲丙"), draft("甲", { model: "m" }), "甲丙", []],
  ["both have", draft("甲"), draft("甲丙"), draft("甲乙"), "甲丙", ["甲乙"]],
  ["the other one has sent it", draft("甲"), draft("甲", { cursor: 0 }), draft(""), "", []],
  ["this one has sent it, and the other has gone on", draft("甲"), draft(""), draft("甲乙"), "甲乙", []],
  [
    "this one has sent it while its picture was being stored",
    { ...draft(""), prompt: [{ ...image, blob: { id: "blob:1" } }] },
    draft(""),
    { ...draft(""), prompt: [image] },
    "",
    []
  ],
  [
    "the other one has only attached a picture",
    draft(""),
    draft("丙"),
    { ...draft(""), prompt: [image] },
    "丙",
    ["图"]
  ],
  [
    "a text was displaced before",
    draft(""),
    draft("丙"),
    draft("乙", { displaced: [[{ content: "甲" }]] }),
    "丙",
    ["甲", "乙"]
  ]
] as const)("of an unsent text, where %s, one stands whole and none is lost", ([, base, next, present, text, lost]) => {
  const [first, second, third] = [base, next, present].map((record) => JSON.stringify(record))
  const result = JSON.parse(applyDraftChange(third!, { base: first!, next: second! }))
  const displaced: object[] = result.displaced ?? []
  // `displaced` holds bare prompts, so each is put into a draft for `textOf`.
  expect([textOf(result), displaced.map((prompt) => textOf({ ...result, prompt }))]).toEqual([text, lost])
  // A field that only the other window has changed must survive, although the text comes from this
  // one.
  expect(result).toMatchObject("model" in present ? { model: "m" } : {})
})
