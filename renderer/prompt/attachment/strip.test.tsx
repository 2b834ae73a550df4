/*
 * Checks in a real browser that the row of attachments scrolls to a newly added file and that a
 * vertical wheel moves it sideways. Layout matters here, so the row gets a fixed width that its
 * cards exceed.
 */
import { expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { createState } from "#renderer/kit/state.ts"
import { PromptInputAttachments } from "#renderer/prompt/attachment/strip.tsx"
import type { ImagePart } from "#renderer/prompt/state/parts.ts"
import { mount } from "#renderer/test/platform.tsx"

test("the row shows the file that was just attached, and a mouse wheel reaches the others", async () => {
  const file = (id: string): ImagePart => ({
    type: "image",
    id,
    filename: `${id}.txt`,
    mime: "text/plain",
    blob: { id }
  })
  const [state, update] = createState({ files: ["一", "二", "三", "四", "五"].map(file) })
  await mount(() => (
    <div style={{ width: "400px" }}>
      <PromptInputAttachments attachments={state.files} onAttachmentClick={() => {}} onAttachmentRemove={() => {}} />
    </div>
  ))
  await expect.element(page.getByText("一.txt")).toBeInViewport({ ratio: 1 })
  // The higher file count is what makes the row scroll to its end.
  update((draft) => draft.files.push(file("六")))
  await expect.element(page.getByText("六.txt")).toBeInViewport({ ratio: 1 })
  // Turning the wheel up by far more than the row's width brings it back to the start.
  await userEvent.wheel(page.getByText("六.txt"), { delta: { y: -2000 } })
  await expect.element(page.getByText("一.txt")).toBeInViewport({ ratio: 1 })
})
