/*
 * Checks how a stored terminal list is cleaned up, how a new terminal gets its number and which
 * view may save a screen, all with plain function calls that need no page and no server.
 */
import { expect, test } from "vitest"
import { migrateTerminalState, nextTitleNumber } from "#renderer/terminal/list/record.ts"
import { createScreens } from "#renderer/terminal/list/screens.ts"

test("a stored list keeps its valid entries, once each", () => {
  const all = [
    { id: "a", other: 1 },
    { id: "a", title: "again" },
    { id: "" },
    "text",
    { id: "b", title: "终端 7", buffer: "$ ", cursor: 2, rows: "24" },
    { id: "c", title: "Terminal 21" },
    { id: "d", title: "Terminal 3", titleNumber: 5 }
  ]
  // Entry c gets 0 because a number in a title counts only up to 20, while d keeps its stored 5
  // although its title says 3. No entry has the active id, so the first one becomes active.
  expect(migrateTerminalState({ active: "gone", all })).toEqual({
    active: "a",
    all: [
      { id: "a", title: "", titleNumber: 0 },
      { id: "b", title: "终端 7", titleNumber: 7, buffer: "$ ", cursor: 2 },
      { id: "c", title: "Terminal 21", titleNumber: 0 },
      { id: "d", title: "Terminal 3", titleNumber: 5 }
    ]
  })
})

test("a new terminal takes the smallest free number", () => {
  const next = (...used: number[]) => nextTitleNumber(used.map((titleNumber) => ({ id: "a", title: "R", titleNumber })))
  expect([next(), next(1, 2, 4), next(2, 3)]).toEqual([1, 3, 1])
})

test("a screen that is saved after the next view has started is dropped", () => {
  const screens = createScreens()
  const older = screens.registerView("a")
  const newer = screens.registerView("a")
  newer.save({ cursor: 9 })
  older.save({ cursor: 3 })
  expect(screens.registerView("a").saved).toEqual({ cursor: 9 })
})
