/*
 * Drives the server dialog through a real browser page and checks what the user sees together with
 * what ends up in the server list, the tabs, the unsent texts and the sent requests.
 * `openServerDialog` mounts the providers, puts a recording `fetch` into the platform and opens
 * the dialog; the tests then act by visible label and role. The store values it returns are the
 * ones the dialog itself works on, so a test can prepare state directly and see the dialog change
 * it. The last test needs no page and calls the sorting function alone.
 */
import type { ParentProps } from "solid-js"
import { expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { DialogSelectServer } from "#renderer/dialogs/server/server-dialog.tsx"
import { listServersByHealth } from "#renderer/dialogs/status/order.ts"
import { DialogProvider, useDialog } from "#renderer/kit/dialog/stack.tsx"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { sessionPromptTarget } from "#renderer/platform/storage/target.ts"
import { TabsProvider, useTabs } from "#renderer/state/tabs/tabs.ts"
import { tabKey } from "#renderer/state/tabs/window-tab.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import { TestRouter } from "#renderer/test/router.tsx"
import { startServer } from "#renderer/test/server.ts"
import { connectedTo } from "#renderer/test/sync.tsx"
import { createTestWsl, WORKING_WSL } from "#renderer/test/wsl.tsx"
import "#renderer/style.css"

const field = (name: string) => page.getByLabelText(name, { exact: true })
const button = (name: string) => page.getByRole("button", { name, exact: true })
/**
 * A locator is resolved at each use, so this one can be declared before a page exists.
 */
const error = page.getByText(/^无法连接服务器/)

/**
 * Without `windows` no `wslServers` is passed to the platform, and the button for adding leads
 * straight to the form instead of to a menu.
 */
async function openServerDialog(windows?: ReturnType<typeof createTestWsl>) {
  const Windows = windows?.wrapper ?? ((props: ParentProps) => <>{props.children}</>)
  const sent: Request[] = []
  let defaultKey: string | null = null
  const wslServers = windows?.platform.wslServers
  const platform = createTestPlatform({
    fetch(input, init) {
      const request = new Request(input, init)
      // Recorded before the request is sent, so that an attempt counts even if nothing answers.
      sent.push(request)
      return fetch(request)
    },
    setDefaultServer: async (key) => void (defaultKey = key),
    ...(wslServers && { wslServers })
  })
  // The dialog starts with one known server, at an address where the tests expect no answer. It is
  // the unreachable row, and later the address that is already taken.
  const Connected = connectedTo({ connection: { type: "http", http: { url: "http://127.0.0.1:1" } }, directory: "/" })
  // The three values are read below all the providers, so they are the same ones the dialog uses.
  const { value } = await mountValue(() => ({ dialog: useDialog(), server: useServer(), tabs: useTabs() }), {
    platform,
    wrapper: (props) => (
      <Connected>
        <TestRouter>
          <TabsProvider>
            <Windows>
              <DialogProvider>{props.children}</DialogProvider>
            </Windows>
          </TabsProvider>
        </TestRouter>
      </Connected>
    )
  })
  const show = () => value.dialog.show(() => <DialogSelectServer />)
  await show()
  // The slash ends the port. Without it, requests to port 54321 would also count as requests to
  // the half-typed port 543.
  const sentTo = (url: string) => sent.filter((request) => request.url.startsWith(`${url}/`))
  // `defaultKey` is returned as a function because the variable changes later; as a plain property
  // it would stay null.
  return { ...value, platform, show, sentTo, defaultKey: () => defaultKey }
}

/**
 * Uses the menu of the last row, which is the added server while the first test calls this.
 */
async function choose(item: string) {
  await button("更多选项").last().click()
  await page.getByRole("menuitem", { name: item }).click()
}

test("a password is sent only to the submitted address, and unsent texts follow a server to its new address", async () => {
  const remote = await startServer({ password: "秘密" })
  const { url } = remote.connection.http
  // Two characters fewer give a different port that is passed on the way to the full address, such
  // as 543 for 54321.
  const halfTyped = url.slice(0, -2)
  // Reaches the same server under another address, which gives the entry another key.
  const renamed = url.replace("127.0.0.1", "localhost")
  const { server, tabs, dialog, platform, show, sentTo, defaultKey } = await openServerDialog()
  const withPassword = (url: string) => sentTo(url).filter(({ headers }) => headers.has("authorization"))

  await button("添加服务器").click()
  // The password is filled in before the address, so that it is already in the form while
  // addresses are being tried. It is wrong at first, to see a refusal.
  await field("密码").fill("错的")
  await field("地址").fill(halfTyped)
  // Waits for a request to the half-typed address. Without one, the check for passwords below
  // would pass on an empty list.
  await expect.poll(() => sentTo(halfTyped).length).toBeGreaterThan(0)
  await field("地址").fill(url)
  await expect.element(page.getByText("已找到服务器")).toBeVisible()
  expect([...withPassword(halfTyped), ...withPassword(url)]).toEqual([])

  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByText(/^服务器不接受/)).toBeVisible()
  // A failed check returns before anything is stored, so only the first server is listed.
  expect(server.list()).toHaveLength(1)
  await field("密码").fill("秘密")
  await userEvent.keyboard("{Enter}")
  // Storing waits for the health check, hence the poll. Adding a server both closes the dialog and
  // switches to it.
  await expect.poll(() => [server.key(), dialog.active]).toEqual([url, undefined])

  // Ties a project, two tabs and an unsent text to the old address, all of which must follow the
  // server.
  server.projects.open("/论文")
  await tabs.newDraft({ server: url, directory: "/论文" })
  const tab = tabs.addSessionTab({ server: url, sessionId: "ses_1" })
  tabs.rememberSessionInfo(tab, { title: "摘要", directory: "/论文" })
  tabs.select(tab)
  // Opens the stored text anew by the scope of the server, so it shows what would be found under
  // that address. Index 0 of the result reads, index 1 changes.
  const promptOn = (key: string) =>
    persisted(sessionPromptTarget(server.scope(key), "/论文", "ses_1"), { text: "" }, platform)
  promptOn(url)[1]((draft) => (draft.text = "写了一半"))

  await show()
  await choose("设为默认")
  await choose("编辑")
  // Belongs to the first server. The controller reports this before it checks the address, as
  // storing it would merge the two entries.
  await field("地址").fill("127.0.0.1:1")
  await button("保存").click()
  await expect.element(page.getByText("列表中已有使用此地址的服务器。")).toBeVisible()
  await field("地址").fill(renamed)
  await expect.element(page.getByText("已找到服务器")).toBeVisible()
  // Trying the new address sends no password either, although the edited server has one.
  expect(withPassword(renamed)).toEqual([])
  await button("保存").click()
  // The default is the last thing the controller moves. Once it has changed, the list, the tabs
  // and the active key are done, and the lines below need no poll.
  await expect.poll(defaultKey).toBe(renamed)
  expect(server.list().map(({ http }) => http.url)).toEqual(["http://127.0.0.1:1", renamed])
  expect([server.key(), server.projects.list()[0]?.worktree]).toEqual([renamed, "/论文"])
  expect(tabs.store.map(({ server }) => server)).toEqual([renamed, renamed])
  expect(tabs.route()).toMatchObject({ server: renamed, sessionId: "ses_1" })
  // Tab details are filed under a key that includes the server, so they are looked up with the new
  // address.
  expect(tabs.info[tabKey({ ...tab, server: renamed })]?.title).toBe("摘要")
  await expect.poll(() => promptOn(renamed)[0].text).toBe("写了一半")

  // An entry that reuses the old address must get a scope of its own, or it would share the unsent
  // texts of the server that moved away.
  server.store({ type: "http", http: { url } })
  expect(server.scope(url)).not.toBe(server.scope(renamed))
  server.remove(url)

  await choose("删除")
  await button("取消").click()
  expect(tabs.store).toHaveLength(2)
  await choose("删除")
  await button("删除服务器").click()
  // Resetting the default is the last step of a removal, so the list and the tabs can be read
  // right after it.
  await expect.poll(defaultKey).toBeNull()
  expect([server.list().length, tabs.store.length]).toEqual([1, 0])
})

test("an invalid address stays in the form, and Escape closes the form but not the dialog", async () => {
  const { dialog } = await openServerDialog()
  await button("添加服务器").click()
  await field("地址").fill("ftp://实验室")
  await userEvent.keyboard("{Enter}")
  await expect.element(error).toBeVisible()
  await expect.element(field("地址")).toHaveValue("ftp://实验室")

  await userEvent.keyboard("{Escape}")
  // The first Escape leaves the form and its text in place; the second one returns to the list.
  await expect.element(field("地址")).toHaveValue("ftp://实验室")
  await userEvent.keyboard("{Escape}")
  await expect.element(page.getByRole("button", { name: /无法连接/ })).toHaveAttribute("aria-disabled", "true")
  // Leaving the form must not have begun to close the dialog.
  expect(dialog.active?.closing()).toBe(false)
  await button("更多选项").click()
  await expect.element(page.getByRole("menuitem", { name: "删除" })).toHaveAttribute("aria-disabled", "true")
})

test("the form says how to encrypt a connection to another computer", async () => {
  await openServerDialog()
  await button("添加服务器").click()
  // The host and the remote port of the command come from the typed address. Names under
  // `.invalid` are reserved and never belong to a real computer.
  const advice = page.getByText(/ssh -L 4777:localhost:4780 lab\.invalid/)
  await field("地址").fill("lab.invalid:4780")
  await expect.element(advice).toBeVisible()
  // Neither needs the advice: the first is encrypted, and the second does not leave this computer.
  for (const safe of ["https://lab.invalid:4780", "localhost:4780"]) {
    await field("地址").fill(safe)
    await expect.element(advice).not.toBeInTheDocument()
  }
})

test("on Windows a server in a distribution is started again, removed for good, and added above the list", async () => {
  // Both servers have failed to start, so they are offered with a button to start them. The `wsl:`
  // prefix of the id is what the controller goes by when it removes one.
  const servers = ["Ubuntu", "Debian"].map((distro) => ({
    config: { id: `wsl:${distro}`, distro },
    runtime: { kind: "failed" as const, message: "端口被占用" }
  }))
  const wsl = createTestWsl({ ...WORKING_WSL, servers })
  await openServerDialog(wsl)
  await button("启动").first().click()
  expect(wsl.api.startServer.mock.calls).toEqual([["wsl:Ubuntu"]])
  await button("删除 Debian").click()
  await button("删除服务器").click()
  await expect.element(page.getByText("Debian")).not.toBeInTheDocument()
  // The removal must reach the platform, once and with the full id, besides taking the row away.
  expect(wsl.api.removeServer.mock.calls).toEqual([["wsl:Debian"]])

  await button("添加服务器").click()
  await page.getByRole("menuitem", { name: "添加 WSL 服务器" }).click()
  await expect.element(page.getByRole("dialog", { name: "添加 WSL 服务器" })).toBeVisible()
  await userEvent.keyboard("{Escape}")
  // The WSL dialog lies above this one, so Escape brings the list back. The exact name matters, as
  // the title of the other dialog contains it.
  await expect.element(page.getByRole("dialog", { name: "服务器", exact: true })).toBeVisible()
})

test("servers are sorted: active first, then healthy, unchecked and unreachable", () => {
  const keys = ["away", "new", "newer", "well", "active"].map((name) => `http://${name}`)
  const servers = keys.map((url): ServerConnection => ({ type: "http", http: { url } }))
  // "new" and "newer" are left out and so count as unchecked. The active server is unreachable,
  // yet must come first.
  const health = {
    "http://away": { healthy: false },
    "http://well": { healthy: true },
    "http://active": { healthy: false }
  }
  const listed = listServersByHealth(servers, "http://active", health)
  expect(listed.map(({ http }) => http.url.slice(7))).toEqual(["active", "well", "new", "newer", "away"])
})
