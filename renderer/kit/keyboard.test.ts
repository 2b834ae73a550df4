/*
 * Sends a sequence of made-up keydown events through the window and asks `isComposing` about them
 * one by one.
 */
import { expect, test } from "vitest"
import { isComposing } from "#renderer/kit/keyboard.ts"

/**
 * `timeStamp` is normally set by the browser when the event is created, so a property of the event
 * itself covers it with the given number.
 */
function press(key: string, code: string, timeStamp: number) {
  const event = new KeyboardEvent("keydown", { key, code })
  Object.defineProperty(event, "timeStamp", { value: timeStamp })
  dispatchEvent(event)
  return isComposing(event)
}

test("after an input method has cancelled a word, one Escape too many does nothing else", () => {
  expect(press("Escape", "Escape", 1000)).toBe(false)
  expect(press("Process", "KeyN", 2000)).toBe(true)
  expect(press("Escape", "Escape", 2300)).toBe(false)
  expect(press("Process", "Escape", 3000)).toBe(true)
  expect(press("Enter", "Enter", 3200)).toBe(false)
  expect(press("Escape", "Escape", 3300)).toBe(true)
  expect(press("Escape", "Escape", 4100)).toBe(false)
})
