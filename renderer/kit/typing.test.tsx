import { expect, test } from "vitest"
import { Loader } from "#renderer/kit/display/loader.tsx"
import { watchTyping } from "#renderer/kit/typing.ts"
import { showMotion } from "#renderer/test/motion.ts"
import { mount } from "#renderer/test/platform.tsx"

showMotion()

test("endless animations are paused from a key press until a moment after the last one", async () => {
  await mount(() => <Loader />)
  watchTyping()
  const turning = () => document.getAnimations().map(({ playState }) => playState)
  expect(turning()).toEqual(["running"])
  dispatchEvent(new KeyboardEvent("keydown"))
  expect(turning()).toEqual(["paused"])
  await expect.poll(turning).toEqual(["running"])
})
