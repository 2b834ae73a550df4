/*
 * Checks that the place of a suggestion survives edits of the text around it. Each case marks the
 * range in the text before and after; followEdits must turn the place of the first into the place
 * of the second.
 */
import { expect, test } from "vitest"
import { followEdits, placeOf } from "#common/latex/place.ts"

type Change = [from: number, to: number, insert: string]

/** Brackets mark the range of the suggestion. */
function marked(text: string) {
  const from = text.indexOf("[")
  // Subtracts the opening bracket, which the returned text lacks: "一[二]三" gives 1 and 2.
  const to = text.indexOf("]") - 1
  return { text: text.replace(/[[\]]/g, ""), from, to }
}

// Each inner list is one edit, and its offsets refer to the text left by the edit before. An empty
// pair of brackets is an insertion: at the start of a line it stays before typed text, elsewhere
// it moves behind it.
test.for<[name: string, before: string, edits: Change[][], after: string]>([
  ["typing right beside the old text", "𝑥一[二]三", [[[3, 3, "前"]], [[5, 5, "后"]]], "𝑥一前[二]后三"],
  [
    "several changes at once",
    "甲一甲[二]甲",
    [
      [
        [0, 1, "乙丙"],
        [2, 3, ""],
        [4, 5, "乙"]
      ]
    ],
    "乙丙一[二]乙"
  ],
  ["its neighbours replaced", "一[二]三", [[[0, 1, "1"]], [[2, 3, "3"]]], "1[二]3"],
  ["deleted and brought back", "一[二二]三二二", [[[1, 4, ""]], [[1, 1, "二二三"]]], "一[二二]三二二"],
  ["typing where whole lines would go", "一\n[]二", [[[2, 2, "a"]], [[3, 3, "b"]]], "一\n[]ab二"],
  ["typing on at the end of the last line", "一[]", [[[1, 1, "二"]], [[2, 2, "三"]]], "一二三[]"],
  ["the words around a point replaced", "一二[]三四", [[[0, 2, "a"]], [[1, 3, "b"]]], "a[]b"]
])("a place is kept through %s", ([, before, edits, after]) => {
  const old = marked(before)
  const wanted = marked(after)
  const changes = edits.map((edit) => edit.map(([from, to, insert]) => ({ from, to, insert })))
  const [place] = followEdits([{ place: placeOf(old.text, old) }], old.text, wanted.text, changes)
  // Comparing whole places also checks that the anchors and code point offsets were renewed from
  // the edited text.
  expect(place).toEqual(placeOf(wanted.text, wanted))
})
