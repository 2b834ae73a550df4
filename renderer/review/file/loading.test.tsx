/*
 * Mounts two files at once and takes the first away as soon as they are mounted, while the
 * viewer's lazy import may still be pending. The second must become visible all the same.
 */
import { createSignal, onMount, Show } from "solid-js"
import { expect, test } from "vitest"
import { page } from "vitest/browser"
import { mount } from "#renderer/test/platform.tsx"
import { File } from "./file.tsx"

// In a file of its own, as the viewer is loaded once.
test("a file is shown although another one, with which it began to load, has gone meanwhile", async () => {
  const [first, setFirst] = createSignal(true)
  await mount(() => {
    onMount(() => setFirst(false))
    return (
      <>
        <Show when={first()}>
          <File mode="text" file={{ name: "绪论.md", contents: "绪论\n" }} />
        </Show>
        <File mode="text" file={{ name: "摘要.md", contents: "摘要\n" }} />
      </>
    )
  })
  await expect.element(page.getByText("摘要")).toBeVisible()
})
