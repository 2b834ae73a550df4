import { createSignal, Show } from "solid-js"
import { expect, test } from "vitest"
import { mount } from "#renderer/test/platform.tsx"
import { SessionLoading } from "./frame.tsx"

test("a loader that takes over from another one shows at once, and the first one only after a while", async () => {
  const [isNext, setNext] = createSignal(false)
  const { container } = await mount(() => (
    <>
      <Show when={isNext()}>
        <SessionLoading />
      </Show>
      <Show when={!isNext()}>
        <SessionLoading />
      </Show>
    </>
  ))
  expect(container.textContent).toBe("")
  await expect.poll(() => container.textContent).toBe("正在加载对话…")
  setNext(true)
  expect(container.textContent).toBe("正在加载对话…")
})
