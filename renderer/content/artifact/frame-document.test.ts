/*
 * Loads a generated document into a frame in a real browser and compares a click with the Tab key
 * by whether the root element matches `:focus-visible`.
 */
import { expect, onTestFinished, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { createFrameDocument } from "#renderer/content/artifact/frame-document.ts"

test("the frame of a document shows the keyboard focus, but not that of a click", async () => {
  const frame = document.createElement("iframe")
  frame.srcdoc = await createFrameDocument("<p>空间权重</p>")
  // Set before the frame is attached, as attaching starts the load.
  const loaded = new Promise((resolve) => (frame.onload = resolve))
  const button = document.createElement("button")
  document.body.append(button, frame)
  onTestFinished(() => [button, frame].forEach((element) => element.remove()))
  await loaded
  const isFramed = () => frame.contentDocument?.documentElement.matches(":focus-visible")
  await page.elementLocator(frame).click()
  expect([document.activeElement, isFramed()]).toEqual([frame, false])
  // Focus starts before the frame, so that Tab moves into it.
  button.focus()
  await userEvent.keyboard("{Tab}")
  await expect.poll(isFramed).toBe(true)
})
