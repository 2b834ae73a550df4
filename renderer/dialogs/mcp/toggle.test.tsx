/*
 * Checks the MCP toggle through the rows and the status card that show it. Each test starts a
 * server and puts its own fetch in front, which answers a few routes and passes the other requests
 * on. Where a state between request and answer matters, the answer is a promise that the test
 * resolves later. Elements are found by their simplified Chinese texts.
 */
import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { McpRow } from "#renderer/dialogs/mcp/mcp-row.tsx"
import { useMcpServers } from "#renderer/dialogs/mcp/servers.ts"
import { useMcpToggle } from "#renderer/dialogs/mcp/toggle.ts"
import { StatusPopoverBody } from "#renderer/dialogs/status/cards.tsx"
import { ToastRegion } from "#renderer/kit/toast/region.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { connectedTo } from "#renderer/test/sync.tsx"

test("if the agent server has no browser, the user is offered the sign-in page until the sign-in ends", async () => {
  // Keeps the sign-in request open, so that the toast can be used before it ends.
  const signedIn = Promise.withResolvers<Response>()
  const openExternal = vi.fn()
  const url = "https://example.org/authorize?state=1"
  // Replaced when Row is set up, since the event has to be emitted on the SDK that the component
  // gets from its context.
  let tell = () => {}
  async function answer(input: RequestInfo | URL, init?: RequestInit) {
    const request = new Request(input, init)
    // Wrapping the input in a Request gives one way to read the URL, whether a string, a URL or a
    // Request was passed.
    const { pathname } = new URL(request.url)
    if (pathname === "/mcp") return Response.json({ 文献: { status: "needs_auth" } })
    if (!pathname.endsWith("/auth/authenticate")) return fetch(request)
    // Reports the missing browser while the sign-in is still running, as the toggle listens only
    // that long.
    tell()
    return signedIn.promise
  }
  function Row() {
    const sdk = useSDK()
    const servers = useMcpServers()
    const mcpToggle = useMcpToggle()
    tell = () => {
      // The name has to equal that of the row, because the toggle ignores events about other
      // servers.
      const properties = { mcpName: "文献", url }
      sdk().event.emit("mcp.browser.open.failed", { id: "evt_1", type: "mcp.browser.open.failed", properties })
    }
    return <McpRow name="文献" servers={servers} mcpToggle={mcpToggle} />
  }
  await mount(
    () => (
      <>
        <Row />
        <ToastRegion />
      </>
    ),
    { platform: createTestPlatform({ fetch: answer, openExternal }), wrapper: connectedTo(await startServer()) }
  )
  await page.getByText("点击登录").click()
  await page.getByRole("button", { name: "打开登录页面" }).click()
  expect(openExternal.mock.calls).toEqual([[url]])
  signedIn.resolve(Response.json({ status: "connected" }))
  await expect.element(page.getByText("请在浏览器中登录文献。")).not.toBeInTheDocument()
})

// The first wait is for the list itself, the second for a connect request. In the second the
// reported status is still "failed", so the text has to come from the running change.
test("while servers connect, the card shows it: at first for the whole list, then for the one that is switched on", async () => {
  const tried = Promise.withResolvers<Response>()
  const connected = Promise.withResolvers<Response>()
  // The first request for the list waits for tried. Later ones get the second answer, in which 词典
  // is connected.
  const answers = [tried.promise, Promise.resolve(Response.json({ 词典: { status: "connected" } }))]
  async function answer(input: RequestInfo | URL, init?: RequestInit) {
    const { pathname } = new URL(new Request(input, init).url)
    // The last answer stays in the array and may be served repeatedly. A body can be read only
    // once, hence the clone.
    if (pathname === "/mcp") return (await (answers.length > 1 ? answers.shift()! : answers[0]!)).clone()
    return pathname.endsWith("/connect") ? connected.promise : fetch(input, init)
  }
  await mount(() => <StatusPopoverBody />, {
    platform: createTestPlatform({ fetch: answer }),
    wrapper: connectedTo(await startServer())
  })
  await page.getByRole("tab", { name: "MCP" }).click()
  await expect.element(page.getByText("正在连接…")).toBeVisible()
  tried.resolve(Response.json({ 词典: { status: "failed", error: "No answer" } }))
  await page.getByText("连接失败").click()
  await expect.element(page.getByText("正在连接…")).toBeVisible()
  // Ends the connect request. The next list that is fetched then reports the server as connected.
  connected.resolve(Response.json(true))
  await expect.element(page.getByText("已连接")).toBeVisible()
})

test("a folder whose servers wait for the user's trust isn't said to have none", async () => {
  // The kind is what matters here: the empty list looks for a held entry of kind "mcp" to choose
  // its text.
  const held = [{ kind: "mcp", detail: "node server.js", source: "/论文/kestrune.json" }]
  async function answer(input: RequestInfo | URL, init?: RequestInit) {
    const { pathname } = new URL(new Request(input, init).url)
    return pathname === "/trust" ? Response.json({ directory: "/论文", held, fingerprint: "1" }) : fetch(input, init)
  }
  await mount(() => <StatusPopoverBody />, {
    platform: createTestPlatform({ fetch: answer }),
    wrapper: connectedTo(await startServer())
  })
  await page.getByRole("tab", { name: "MCP" }).click()
  await expect.element(page.getByText("信任这个文件夹后才能使用它的 MCP 服务")).toBeVisible()
})

// The connect request of 慢 stays open until it is switched off. Meanwhile 快 has to connect, which
// shows that one running change doesn't block another server.
test("while a server connects, it can be switched off, and others on", async () => {
  const abandoned = Promise.withResolvers<void>()
  // Acts as the memory of the simulated server, which the requests below change and the list
  // reports.
  const status: Record<string, string> = { 慢: "disabled", 快: "disabled" }
  async function answer(input: RequestInfo | URL, init?: RequestInit) {
    // Splits "/mcp/慢/connect" into "", "mcp", "慢" and "connect". For "/mcp" alone the name is
    // empty and the action undefined. Names arrive percent-encoded, so the path is decoded first.
    const [, route, name = "", action] = decodeURIComponent(new URL(new Request(input, init).url).pathname).split("/")
    if (route !== "mcp") return fetch(input, init)
    if (action === "disconnect") abandoned.resolve()
    // Set before the wait below, so that a list fetched meanwhile already says "pending". The
    // toggle needs that status to let the user switch 慢 off.
    if (action) status[name] = action === "disconnect" ? "disabled" : name === "慢" ? "pending" : "connected"
    if (action === "connect" && name === "慢") await abandoned.promise
    const all = Object.entries(status).map(([key, value]) => [key, { status: value }])
    return Response.json(action ? true : Object.fromEntries(all))
  }
  await mount(() => <StatusPopoverBody />, {
    platform: createTestPlatform({ fetch: answer }),
    wrapper: connectedTo(await startServer())
  })
  await page.getByRole("tab", { name: "MCP" }).click()
  await page.getByText("慢").click()
  await page.getByText("快").click()
  await expect.element(page.getByText("已连接")).toBeVisible()
  // This click sends the disconnect, which also releases the connect request that was held.
  await page.getByText("慢").click()
  await expect.element(page.getByText("已关闭")).toBeVisible()
})

// The server reports "disabled" before the disconnect request is answered. The row has to show
// that at once, although a change is still running.
test("a server that is switched off counts as off while its program still ends, not as connecting", async () => {
  const ended = Promise.withResolvers<Response>()
  let status = "connected"
  let tell = () => {}
  async function answer(input: RequestInfo | URL, init?: RequestInit) {
    const { pathname } = new URL(new Request(input, init).url)
    if (pathname === "/mcp") return Response.json({ 词典: { status } })
    if (!pathname.endsWith("/disconnect")) return fetch(input, init)
    status = "disabled"
    tell()
    return ended.promise
  }
  function Card() {
    const sdk = useSDK()
    const server = useServerSDK()
    // Emits the event for the directory that the card shows, as a stand-alone message from the
    // server would arrive.
    tell = () => server().event.emit(sdk().directory, { id: "evt_1", type: "mcp.status.changed", properties: {} })
    return <StatusPopoverBody />
  }
  await mount(() => <Card />, {
    platform: createTestPlatform({ fetch: answer }),
    wrapper: connectedTo(await startServer())
  })
  await page.getByRole("tab", { name: /MCP$/ }).click()
  await page.getByText("已连接").click()
  await expect.element(page.getByText("已关闭")).toBeVisible()
  // Lets the held request finish, so that the change doesn't stay open after the check.
  ended.resolve(Response.json(true))
})
