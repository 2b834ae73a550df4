/*
 * Checks that an owner stays invalid after a round trip between sessions, although the key is the
 * same again.
 */
import { createRoot, createSignal } from "solid-js"
import { expect, onTestFinished, test } from "vitest"
import { createSessionOwnership } from "#renderer/prompt/composer/ownership.ts"

test("a step does nothing if the user has been to another session since it began", () => {
  const [key, setKey] = createSignal("a")
  const owner = createRoot((dispose) => {
    onTestFinished(dispose)
    return createSessionOwnership(key).capture()
  })
  expect(owner.run(() => "ran")).toBe("ran")
  setKey("b")
  // The generation counts both switches, so the key is now "2:a", not the captured "0:a".
  setKey("a")
  expect(owner.run(() => "ran")).toBeUndefined()
})
