/*
 * Runs overlapping showWritingToolbar calls on a stub page whose CSS insertions take random times,
 * then counts the hiding rules that are left.
 */
import { setTimeout as sleep } from "node:timers/promises"
import type { WebContents } from "electron"
import { expect, test } from "vitest"
import { showWritingToolbar } from "#desktop/workbench/writing-page/view.ts"

test.each([
  [[false, true], 0],
  [[true, false], 1],
  [[false, false, true, false], 1]
])("after the concurrent calls %j, the toolbar is as the last one has requested", async (calls, hidden) => {
  const rules = new Set<string>()
  const page = {
    async insertCSS() {
      // Each insertion gets its own key, so a rule left behind by an earlier call would raise the
      // count.
      const rule = `rule ${Math.random()}`
      // Calls can finish in another order.
      await sleep(Math.random() * 10)
      rules.add(rule)
      return rule
    },
    removeInsertedCSS: async (rule: string) => void rules.delete(rule)
  }
  await Promise.all(calls.map((isShown) => showWritingToolbar(page as unknown as WebContents, isShown)))
  expect(rules.size).toBe(hidden)
})
