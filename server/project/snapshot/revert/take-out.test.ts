import { expect, test } from "vitest"
import { takeOutChanges } from "#server/project/snapshot/revert/take-out.ts"

/** Each character is a line. */
const textOf = (lines: string) => Buffer.from([...lines].map((line) => `${line}\r\n`).join(""))

test.each<
  [title: string, before: string, after: string, present: string, rest: string, left: "nothing" | "additions" | "cuts"]
>([
  ["a replaced line", "一二三", "一2三", "一2三新", "一二三新", "nothing"],
  ["the last line, after which the user has written", "一二", "一2", "一2新", "一二新", "nothing"],
  ["a deleted line", "一二三", "一三", "一三新", "一二三新", "nothing"],
  ["all lines, if the user has only deleted others", "一二三四", "1二三4", "1二4", "一二四", "nothing"],
  ["none that the user has replaced", "一二三", "一2三", "一新三", "一新三", "cuts"],
  ["each line around what the user has written", "一二三四", "一23四", "一2新3四", "一二新三四", "nothing"],
  ["no block into which the user has written", "一二四", "一23四", "一2新3四", "一2新3四", "cuts"],
  ["no deleted line where the user has written", "一二三", "一三", "一新三", "一新三", "cuts"],
  ["no new lines", "一二", "一新二", "一新二后", "一新二后", "additions"],
  ["replaced lines among new ones", "一二三", "1二新三", "1二新三后", "一二新三后", "additions"]
])("takes out %s", (_, before, after, present, rest, left) => {
  const versions = { before: textOf(before), after: textOf(after), present: textOf(present) }
  const { text, hasChanges, hasCuts } = takeOutChanges(versions, true)
  expect(text.toString()).toBe(textOf(rest).toString())
  expect([hasChanges, hasCuts]).toEqual([left !== "nothing", left === "cuts"])
})

test.each([
  [true, "一，她的话\n二\n三，后来写的\n四\n\n五"],
  [false, "一\n二\n三，后来写的\n四\n\n五"]
])("leaves words that were added to a line: %s", (leavesAdditions, rest) => {
  const [before, after, present] = [
    "一\n二\n三\n四",
    "一，她的话\n2\n三\n4",
    "一，她的话\n2\n三，后来写的\n4\n\n五"
  ].map((text) => Buffer.from(text))
  const { text } = takeOutChanges({ before: before!, after: after!, present: present! }, leavesAdditions)
  expect(text.toString()).toBe(rest)
})
