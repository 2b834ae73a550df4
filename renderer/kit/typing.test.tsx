import { expect, test } from "vitest"
import { showMotion } from "#renderer/test/motion.ts"
import { mount } from "#renderer/test/platform.tsx"
import { LoaderV2 } from "./display/loader.tsx"
import { watchTyping } from "./typing.ts"

showMotion()

test("what turns stands still from a key until a moment after the last one", async () => {
  await mount(() => <LoaderV2 />)
  watchTyping()
  const turning = () => document.getAnimations().map(({ playState }) => playState)
  expect(turning()).toEqual(["running"])
  dispatchEvent(new KeyboardEvent("keydown"))
  expect(turning()).toEqual(["paused"])
  await expect.poll(turning).toEqual(["running"])
})
