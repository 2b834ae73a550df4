/*
 * Checks which command `keyCommand` returns for a key press, mostly under the Control rules, with
 * one check of the Mac rules.
 */
import { expect, test } from "vitest"
import { keyCommand } from "#desktop/browser/tabs/keys.ts"

/**
 * A bare key press. Each row is spread over it, so a row names just what differs, even `type`.
 */
const NONE = { type: "keyDown" as const, control: false, meta: false, alt: false, shift: false }

test.for([
  [{ key: "R", control: true }, "reload"],
  [{ key: "=", control: true }, "zoom-in"],
  [{ key: "+", control: true, shift: true }, "zoom-in"],
  [{ key: "t", control: true, alt: true }, undefined],
  [{ key: "t", meta: true }, undefined],
  [{ key: "R", control: true, shift: true, alt: true }, "reload-anew"],
  [{ key: "F5" }, "reload"],
  [{ key: "F5", shift: true }, "reload"],
  [{ key: "F5", control: true }, undefined],
  [{ key: "toString", control: true }, undefined],
  [{ key: "r", control: true, type: "keyUp" }, undefined],
  [{ key: "l", control: true }, "leave"],
  [{ key: "L", control: true, shift: true }, undefined]
] as const)("the keys %j run the command %s", ([pressed, command]) => {
  expect(keyCommand({ ...NONE, ...pressed }, false)).toBe(command)
  // Doesn't depend on the row: with `isMac` true, Command takes the place of Control.
  expect(keyCommand({ ...NONE, key: "w", meta: true }, true)).toBe("close-tab")
})
