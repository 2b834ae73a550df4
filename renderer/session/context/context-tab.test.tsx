/*
 * Checks the division of input tokens on its own, then drives the context tab against a started
 * server with a scripted model. The browser tests share one order: create a session, fill it with
 * prompts, and only then open the docks with the tab beside them. They look up elements by their
 * Chinese texts, so a changed translation can break them. Waits on server data use the SLOW
 * option.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { page } from "vitest/browser"
import { FileComponentProvider } from "#renderer/platform/file-component.ts"
import { estimateSessionContextBreakdown } from "#renderer/session/context/breakdown.ts"
import { SessionContextTab } from "#renderer/session/context/context-tab.tsx"
import { button, openDocks, SLOW, toastTitles } from "#renderer/test/docks.tsx"
import { createTestPlatform } from "#renderer/test/platform.tsx"
import { answer, finishedToolPart, textPart, userMessage } from "#renderer/test/records.ts"
import { startServer } from "#renderer/test/server.ts"
import { createSession, prompt } from "#renderer/test/state.tsx"

// The prompt's 400 bytes give 100 tokens, 400 Chinese characters of 3 bytes give 300, 1200 letters
// give 300, and the tool's 398 bytes give 99.5, rounded up to 100. These 800 leave 200 of 1000 for
// "other". With 400 they are halved and nothing is left, so "other" is dropped.
test.for([
  [1000, { system: 100, user: 300, assistant: 300, tool: 100, other: 200 }],
  [400, { system: 50, user: 150, assistant: 150, tool: 50 }],
  [0, {}]
] as const)("%i input tokens are divided by the size of each kind of content", ([input, expected]) => {
  const segments = estimateSessionContextBreakdown({
    input,
    systemPrompt: "s".repeat(400),
    messages: [userMessage("u", 1), answer("a", 2, "u")],
    parts: {
      u: [textPart("1", "u", "汉".repeat(400))],
      a: [textPart("2", "a", "a".repeat(1200)), finishedToolPart("3", "a", "read", "t".repeat(398))]
    }
  })
  expect(Object.fromEntries(segments.map(({ key, tokens }) => [key, tokens]))).toEqual(expected)
})

test("the provider and model are shown even if the provider reports no tokens", async () => {
  const server = await startServer()
  const sessionID = await createSession(server)
  // With both counts at zero, no answer has tokens, and the metrics fall back to the last answer
  // for its provider and model.
  await server.model.say([{ usage: { input: 0, output: 0 } }, "好"])
  await prompt(server, sessionID)
  await openDocks(server, sessionID, { beside: () => <SessionContextTab /> })
  const figures = () =>
    page
      .getByRole("definition")
      .elements()
      .map((element) => element.textContent)
  // The limit comes from the model and is known without any usage. The used share and the total
  // are dashes rather than zeros.
  await expect.poll(() => figures().slice(0, 5), SLOW).toEqual(["scripted", "m1", "200,000", "—", "—"])
})

test("the tab shows the last model call and the raw messages, and exports the whole session", async () => {
  const server = await startServer()
  const sessionID = await createSession(server, { title: "热岛效应" })
  await server.model.say(["绿地可以降温", { usage: { input: 900, output: 100 } }])
  await prompt(server, sessionID)
  const beside = () => (
    <FileComponentProvider component={(props) => <pre>{props.file?.contents}</pre>}>
      <SessionContextTab />
    </FileComponentProvider>
  )
  await openDocks(server, sessionID, { beside })
  await expect.element(page.getByText("上下文的构成")).toBeVisible()
  // The stored JSON is visible only after its accordion item is opened.
  await page.getByRole("button", { name: /^assistant/ }).click()
  await expect.element(page.getByText(/绿地可以降温/), SLOW).toBeVisible()

  // The stub stops the browser from really downloading, and records the link that was clicked.
  const click = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(() => {})
  onTestFinished(() => click.mockRestore())
  await button("导出对话").click()
  await expect.poll(toastTitles, SLOW).toEqual(["对话文件已备好"])
  // The mock's context is the `this` of the call, so it is the anchor with the file name and
  // address.
  const { download, href } = click.mock.contexts[0] as HTMLAnchorElement
  expect(download).toBe("热岛效应.json")
  expect(await (await fetch(href)).json()).toMatchObject({
    info: { id: sessionID },
    messages: [{ info: { role: "user" } }, { info: { role: "assistant" } }]
  })
})

test("earlier messages that can't be read are reported as missing, and asked for ever less often", async () => {
  const server = await startServer()
  const sessionID = await createSession(server)
  // Enough messages that opening the session leaves earlier ones to be requested.
  for (let count = 0; count < 61; count++)
    await server.client.session.prompt({ sessionID, noReply: true, parts: [{ type: "text", text: `第 ${count} 问` }] })
  const refused = vi.fn(() => Response.json({ name: "UnknownError", data: { message: "磁盘" } }, { status: 500 }))
  let isBroken = true
  const platform = createTestPlatform({
    fetch: async (input, init) => {
      const request = new Request(input, init)
      // Only requests for earlier messages carry `before`, so the newest page still loads while
      // the rest fails.
      return isBroken && new URL(request.url).searchParams.has("before") ? refused() : fetch(request)
    }
  })
  await openDocks(server, sessionID, { platform, beside: () => <SessionContextTab /> })
  await expect.element(page.getByText("更早的消息没能加载，以下内容不完整。"), SLOW).toBeVisible()
  // A loop without growing pauses would make far more than four requests in this second.
  await new Promise((resolve) => setTimeout(resolve, 1000))
  expect(refused.mock.calls.length).toBeLessThan(5)

  // The server must answer again before the click, because the retry sends its request anew.
  isBroken = false
  await button("重试").click()
  const messages = page.getByRole("button", { name: /^user/ })
  await expect.poll(() => messages.elements().length, SLOW).toBe(61)
  expect(page.getByText("以下内容不完整").elements()).toEqual([])
})
