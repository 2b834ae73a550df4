/*
 * Locates suggested edits in short texts and compares the UTF-16 ranges with the expected ones.
 * Each case of the table fills in only the fields it needs and runs alone through
 * locateLatexReview. The last test passes several places to locateLatexReviews at once, because
 * their offsets are converted together.
 */
import { expect, test } from "vitest"
import { locateLatexReview, locateLatexReviews, type ReviewPlace } from "#common/latex/locate.ts"

/**
 * An offset of -1 matches no point of a text, so a case without its own offsets gets no hint and
 * depends on its texts.
 */
const place = (fields: Partial<ReviewPlace>) => ({
  start: -1,
  end: -1,
  oldText: "",
  anchorBefore: "",
  anchorAfter: "",
  ...fields
})

// A case without a range expects undefined. In "a乙甲b" the text "a甲b" doesn't occur, so the search
// is limited to the range 1 to 3 between the anchors, where "甲" is found at 2. In "甲ab" that range
// is empty, and the "甲" outside it doesn't count.
test.for<[name: string, text: string, place: Partial<ReviewPlace>, range?: [number, number]]>([
  ["exact offsets choose among twins", "甲乙甲", { start: 2, end: 3, oldText: "甲" }, [2, 3]],
  ["offsets count code points", "𝑥甲甲", { start: 2, end: 3, oldText: "甲" }, [3, 4]],
  ["offsets need the anchor before", "a甲b甲", { start: 3, end: 4, oldText: "甲", anchorBefore: "a" }, [1, 2]],
  ["offsets need the anchor after", "甲a甲b", { start: 0, end: 1, oldText: "甲", anchorAfter: "b" }, [2, 3]],
  ["stale offsets, one occurrence", "前言甲", { start: 0, end: 1, oldText: "甲", anchorAfter: "gone" }, [2, 3]],
  ["an end beyond the text is no offset", "甲甲", { start: 1, end: 9, oldText: "甲" }],
  ["twins without anchors", "甲乙甲", { oldText: "甲" }],
  ["twins with twin anchors", "a甲a甲", { oldText: "甲", anchorBefore: "a" }],
  ["overlapping twins", "aaa", { oldText: "aa" }],
  ["a twin, when the anchors have met", "甲ab", { oldText: "甲", anchorBefore: "a", anchorAfter: "b" }],
  ["a twin, when the old text was edited", "a乙b甲", { oldText: "甲", anchorBefore: "a", anchorAfter: "b" }],
  ["more text inside the anchors", "a乙甲b", { oldText: "甲", anchorBefore: "a", anchorAfter: "b" }, [2, 3]],
  ["an insertion between its anchors", "abab!", { anchorBefore: "ab", anchorAfter: "!" }, [4, 4]],
  ["an insertion whose anchors have parted", "a-b", { start: 1, end: 1, anchorBefore: "a", anchorAfter: "b" }],
  ["an insertion after one anchor", "xay", { anchorBefore: "a" }, [2, 2]],
  ["an insertion before one anchor", "xay", { anchorAfter: "a" }, [1, 1]],
  ["an insertion by offsets alone", "xay", { start: 0, end: 0 }],
  ["an insertion into an empty file", "", { start: 0, end: 0 }, [0, 0]],
  ["the same without offsets", "", {}]
])("%s", ([, text, fields, range]) => {
  expect(locateLatexReview(text, place(fields))).toEqual(range && { from: range[0], to: range[1] })
})

test("many proposals are located together, in any order", () => {
  // Each "𝑥" takes two units, so the code points 1, 3 and 5 become 2, 5 and 8. The places at -1
  // and 99 get no hint, and "甲" occurs three times, so they stay undefined. Results keep the order
  // of the input, duplicates included.
  const places = [5, -1, 1, 99, 3, 1].map((start) => place({ start, end: start + 1, oldText: "甲" }))
  const froms = locateLatexReviews("𝑥甲𝑥甲𝑥甲", places).map((range) => range?.from)
  expect(froms).toEqual([8, undefined, 2, undefined, 5, 2])
})
