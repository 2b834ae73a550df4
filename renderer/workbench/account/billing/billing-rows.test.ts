/*
 * Checks how bookings are sorted into product groups and where long descriptions are cut.
 */
import { expect, test } from "vitest"
import { excerptOf, isInGroup, LEDGER_GROUPS } from "#renderer/workbench/account/billing/billing-rows.ts"

test.for([
  ["account", "Quorvel智能", "quorvel"],
  ["account", "LaTeX 编辑", "lambrek"],
  ["account", "智能写作", "lambrek"],
  ["account", "Orrinford 审稿", "orrinford"],
  ["orrinford", "Lambrek", "orrinford"]
] as const)("a transaction of the %s ledger from %s is in the group %s", ([ledger, source, group]) => {
  // Comparing the full list proves that no other group claims the booking.
  expect(LEDGER_GROUPS.filter((each) => isInGroup({ ledger, source }, each))).toEqual(["all", group])
})

test("only long descriptions are shortened, and never within a character", () => {
  expect(excerptOf("文".repeat(72))).toBeUndefined()
  expect(excerptOf("文".repeat(73))).toBe(`${"文".repeat(50)}…`)
  // The rare character takes two UTF-16 units. The cut at 50 keeps 文, 24 whole characters and half
  // of the 25th, which must go.
  expect(excerptOf(`文${"𠮷".repeat(40)}`)).toBe(`文${"𠮷".repeat(24)}…`)
})
