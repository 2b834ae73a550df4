/*
 * Checks that an inserted mention is read back as the same path, and which text before the caret
 * counts as a mention.
 */
import { expect, test } from "vitest"
import { insertMention, mentionAt, mentionedPaths } from "#renderer/content/comment/mention.ts"

test.each([
  ["章节/一、绪论.tex", "章节/一、绪论.tex"],
  ["数据/各区接种率 2023.csv", '"数据/各区接种率 2023.csv"'],
  ["Chapter 2/notes", '"Chapter 2/notes"'],
  ["附件（1）", '"附件（1）"']
])("%s is mentioned as @%s, and recognized again", (path, name) => {
  const { text, caret } = insertMention("对照 @各，再改", { query: "各", start: 3, end: 5 }, path)
  // Five characters surround the name: "对照 " has three, and "@" and the space after the name add
  // two.
  expect([text, caret]).toEqual([`对照 @${name} ，再改`, name.length + 5])
  expect(mentionedPaths(text)).toEqual([path])
})

test.each([
  ["对照@一、绪", "一、绪"],
  ["对照@", ""],
  ["对照＠绪", "绪"],
  ["对照@绪论，请改", undefined],
  ["对照@绪论。", undefined]
])("in %j, the files for %j are offered", (text, query) => {
  expect(mentionAt(text, text.length)?.query).toBe(query)
})
