import { expect, test } from "vitest"
import { openDesk } from "#test/desk.ts"
import { largestMessage, measured } from "#test/window/largest-message.ts"

test("a large scanned paper is attached and sent without using the browser's pipe, so the window stays responsive", async () => {
  await using desk = await openDesk({ env: measured })
  await desk.editor.click()
  await desk.page.evaluate(`(() => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(["%PDF-1.4\\n", new Uint8Array(10_000_000)], "扫描.pdf", { type: "application/pdf" }))
    document.activeElement.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }))
  })()`)
  desk.model.say("读完了")
  // The prompt is sent once its file was read.
  await desk.send("请读")
  await desk.page.getByText("读完了").waitFor()
  const [session] = (await desk.client.session.list()).data
  const [asked] = (await desk.client.session.messages({ sessionID: session?.id ?? "" })).data
  expect(JSON.stringify(asked).length).toBeGreaterThan(13_000_000)
  expect(largestMessage(desk.app.userData)).toBeLessThan(1_000_000)
  expect(desk.app.complaints).toEqual([])
})
