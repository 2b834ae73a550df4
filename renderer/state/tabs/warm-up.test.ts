import { expect, test } from "vitest"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { createTabWarmUp } from "#renderer/state/tabs/warm-up.ts"
import { tabKey } from "#renderer/state/tabs/window-tab.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { createTestPlatform } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession, openPage } from "#renderer/test/state.tsx"

test("tabs are preloaded two at a time and get their titles, and a tab without a session counts as missing", async () => {
  const server = await startServer()
  const titles = ["一", "二", "三", "四", "五"]
  const ids = await Promise.all(titles.map((title) => createSession(server, { title })))
  const requests = { open: 0, most: 0 }
  const platform = createTestPlatform({
    fetch(input, init) {
      if (!/\/session\/ses_/.test(input instanceof Request ? input.url : String(input))) return fetch(input, init)
      requests.most = Math.max(requests.most, ++requests.open)
      return fetch(input, init).finally(() => requests.open--)
    }
  })
  const { tabs, isMissing, sync } = await openPage(server, () => ({ tabs: useTabs(), ...createTabWarmUp() }), platform)
  const key = ServerConnection.key(server.connection)
  const added = ["ses_gone", ...ids].map((sessionId) => tabs.addSessionTab({ server: key, sessionId }))

  await expect.poll(() => ids.every((id) => sync().data.message[id])).toBe(true)
  expect(added.map((tab) => tabs.info[tabKey(tab)]?.title)).toEqual([undefined, ...titles])
  expect(added.filter(isMissing)).toEqual([added[0]])
  expect(requests.most).toBe(2)
})

test("a server that doesn't respond delays only its own tabs", async () => {
  const server = await startServer()
  const id = await createSession(server)
  const away = { type: "http", http: { url: "http://lab.test" } } as const
  const platform = createTestPlatform({
    fetch: (input, init) =>
      new Request(input, init).url.startsWith(away.http.url) ? new Promise(() => {}) : fetch(input, init)
  })
  const use = () => ({ tabs: useTabs(), servers: useServer(), ...createTabWarmUp() })
  const { tabs, servers, sync } = await openPage(server, use, platform)
  servers.store(away)
  for (const sessionId of ["a", "b", "c"]) tabs.addSessionTab({ server: ServerConnection.key(away), sessionId })
  tabs.addSessionTab({ server: ServerConnection.key(server.connection), sessionId: id })
  await expect.poll(() => sync().data.message[id]).toBeDefined()
})
