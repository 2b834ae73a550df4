// Markdown in the built pages, with their content policy, their worker and the bridge beside them.

import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { expect, onTestFinished, test } from "vitest"
import { openDesk } from "#test/desk.ts"

/**
 * Keeps the URL of each request that arrives, so an empty list means that the page asked for
 * nothing. Port 0 lets the system pick a free port. Open connections are closed too, because
 * close() alone would leave active ones running.
 */
async function startRecorder() {
  const seen: (string | undefined)[] = []
  const server = createServer((request, response) => response.end(void seen.push(request.url)))
  await once(server.listen(0, "127.0.0.1"), "listening")
  onTestFinished(() => server.close().closeAllConnections())
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, seen }
}

test("an answer is formatted while it streams, reaches nothing, and looks the same after a reload", async () => {
  await using desk = await openDesk()
  const { page } = desk
  const { origin, seen } = await startRecorder()
  const answer = page.locator('[data-component="text-part"] [data-component="markdown"]')
  // Removes what may differ between a streamed and a reloaded answer without being visible: block
  // wrappers, line breaks and generated ids.
  const markup = async () =>
    (await answer.innerHTML()).replace(/<\/div>|<div data-markdown-block[^>]*>|\n| id="[^"]*"/g, "")
  // Two gates hold the stream: the first in the middle of a bold word, the second just after the
  // code block has opened.
  const [rest, code] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const lines = Array.from({ length: 400 }, (_, index) => `值_${index} = f("第${index}行")\n`)
  desk.model.say([
    "See **bo",
    { wait: rest.promise },
    "ld** text, $\\rho$.\n\n",
    `<img src="data:image/png,x" onerror="document.title='夺'"> [点我](javascript:document.title='夺') ![图](${origin}/?秘密)\n\n`,
    '<div style="position:fixed;inset:0">盖住</div>\n\n```python\n',
    { wait: code.promise },
    ...lines.flatMap((line) => [line, { wait: 3 }]),
    "```\n\n写完了"
  ])
  await desk.send("请写一段")
  // Only "**bo" has arrived, without its closing asterisks, yet it must already be bold and show
  // no asterisk.
  await expect.poll(() => answer.locator("strong").allTextContents()).toEqual(["bo"])
  expect(await answer.textContent()).not.toContain("*")
  // Keeps the element itself, not a locator, which would find a replacement as well. If later text
  // rebuilt the paragraph, isConnected would be false at the end.
  const paragraph = await answer.locator("p").elementHandle()

  rest.resolve()
  // A real click, so a script link that had survived would change the title, which is checked
  // below.
  await answer.getByText("点我").click({ position: { x: 30, y: 8 } })
  expect(await answer.getByText("盖住").getAttribute("style")).toBeNull()
  expect(await answer.locator("a").count()).toBe(0)
  code.resolve()
  await answer.getByText("写完了").waitFor()
  await answer.locator(".katex").waitFor()
  await answer.locator("pre span[style]").last().waitFor()
  expect(await paragraph?.evaluate((element) => element.isConnected)).toBe(true)
  // The joined lines end with a line break that the block doesn't show, hence trimEnd.
  expect(await answer.locator("pre").textContent()).toBe(lines.join("").trimEnd())
  expect([await page.title(), seen]).toEqual([expect.not.stringContaining("夺"), []])

  const streamed = await markup()
  await page.reload()
  await expect.poll(async () => (await markup()) === streamed).toBe(true)
  expect(seen).toEqual([])
})
