/*
 * Runs the three tab operations on states written as short strings and compares the results with
 * strings in the same notation. `parse` builds both the input and the expected state, so a row
 * reads as before, operation, tab and after.
 */
import { expect, test } from "vitest"
import {
  closeSessionTab,
  openSessionTab,
  previewSessionTab,
  type SessionTabState
} from "#renderer/state/panel/tab-list.ts"

const operations = { open: openSessionTab, preview: previewSessionTab, close: closeSessionTab }

/** "a b? > a" means the tabs a and b, with b as the preview and a as the active tab. */
function parse(text: string): SessionTabState {
  // For ">" both halves are empty and become undefined, which gives no tabs and no active tab.
  const [listed = "", active] = text.split(">").map((half) => half.trim() || undefined)
  const all = listed.match(/\w+/g) ?? []
  return { tabs: { all, active }, preview: /(\w+)\?/.exec(listed)?.[1] }
}

test.each([
  ["a > a", "open", "b", "a b > b"],
  ["a? c > a", "open", "b", "b c > b"],
  ["a b? > b", "open", "b", "a b > b"],
  ["a b? > b", "open", "a", "a > a"],
  ["a context b? > a", "open", "context", "context a b? > context"],
  ["a? > a", "open", "review", "a? > review"],
  ["a? c > c", "preview", "b", "b? c > b"],
  ["a b > a", "preview", "b", "a b > b"],
  ["a b? > a", "preview", "b", "a b? > b"],
  ["a b? > b", "preview", "a", "a > a"],
  ["a b c > b", "close", "b", "a c > a"],
  ["a? b > a", "close", "a", "b > b"],
  ["a b > a", "close", "b", "a > a"],
  ["a > a", "close", "a", ">"],
  ["a b > review", "close", "review", "a b > a"]
] as const)("in [%s], the operation %s %s results in [%s]", (before, operation, tab, after) => {
  const state = parse(before)
  expect(operations[operation](state, tab)).toEqual(parse(after))
  // The operations must leave their input untouched, so it is compared with a fresh copy.
  expect(state).toEqual(parse(before))
})
