/*
 * Checks which of two stubbed `fetch` functions gets a request, and what is logged about it. The
 * stubs answer with their own names, so the text of a response reveals the route.
 */
import { expect, test, vi } from "vitest"
import { createDesktopTransport, type TransportEvent } from "#desktop/workbench/transport.ts"

// A variable for HTTPS doesn't affect a plain HTTP address. In the last row, `https_proxy` takes
// precedence over `http_proxy`, and as it isn't a web address, the request goes to the system.
test.each([
  ["https://b.test/a?token=1", {}, "system"],
  ["http://[::1]:9/a", {}, "node"],
  ["https://b.test/a", { HTTP_PROXY: "http://p:1" }, "node"],
  ["https://b.test/a", { ALL_PROXY: "li:secret@p:1" }, "node"],
  ["http://b.test/a", { https_proxy: "http://p:1" }, "system"],
  ["https://b.test/a", { https_proxy: "socks5://p:1", http_proxy: "http://p:1" }, "system"]
])("%s with the variables %j is fetched by %s, without cookies", async (url, variables, transport) => {
  const events: TransportEvent[] = []
  const send = createDesktopTransport({
    variables,
    log: (event) => events.push(event),
    // The status is 500 to show that any response is logged as "ok".
    nodeFetch: async () => new Response("node", { status: 500 }),
    systemFetch: async (_, init) => new Response(init?.credentials === "omit" ? "system" : "with cookies")
  })
  expect(await (await send(url)).text()).toBe(transport)
  expect(events).toEqual([{ path: "/a", transport, duration: expect.any(Number), result: "ok" }])
})

// The last path stays as it is, because no token follows `share`.
test.each([
  ["/api/writing/projects/join/SEKRET", "/api/writing/projects/join/*"],
  ["/writing/projects/P/share/SEKRET", "/writing/projects/P/share/*"],
  ["/writing/projects/P/share", "/writing/projects/P/share"]
])("a request to %s is logged as %s", async (path, logged) => {
  const log = vi.fn()
  await createDesktopTransport({ log, systemFetch: async () => new Response() })(`https://b.test${path}`)
  expect(log).toHaveBeenCalledWith(expect.objectContaining({ path: logged }))
})
