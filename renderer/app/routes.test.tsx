/*
 * Runs the whole interface in a real browser against a test server, and checks how addresses,
 * tabs, drafts and conversations work together. Each test starts a server, prepares its data
 * through the server's client, and opens the interface at an address with `openApp`. From then on
 * it acts like a user, through keys, clicks and addresses, and compares the page with the store of
 * the tabs. The server's answers and the interface's reactions arrive asynchronously, so a check
 * that follows an action usually polls, while a plain `expect` states what must already be true at
 * that moment.
 */
import { createMemoryHistory, MemoryRouter, type RouterProps } from "@solidjs/router"
import { type ParentProps, Suspense } from "solid-js"
import { beforeEach, expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { storeName } from "#common/page-store/store-name.ts"
import { AppInterface } from "#renderer/app/providers.tsx"
import { Workbench } from "#renderer/app/workbench.tsx"
import { DialogProvider } from "#renderer/kit/dialog/stack.tsx"
import { base64Encode } from "#renderer/platform/base64.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { type SessionSlots, SessionSlotsProvider } from "#renderer/session/slots.ts"
import { legacySessionHref, sessionHref } from "#renderer/state/route/address.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { onSessionDeleted } from "#renderer/state/session/deleted.ts"
import { type Tabs, useTabs } from "#renderer/state/tabs/tabs.ts"
import { tabHref } from "#renderer/state/tabs/window-tab.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { interceptFetch } from "#renderer/test/docks.tsx"
import { createDisk, createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { startServer, type TestServer } from "#renderer/test/server.ts"
import { createSession } from "#renderer/test/state.tsx"
import "#renderer/style.css"

/**
 * A locator looks up its element anew at each use, so these two can be shared by the tests
 * although each test mounts its own page.
 */
const editor = page.getByRole("textbox", { name: "消息" })
const search = page.getByRole("searchbox", { name: "搜索项目" })

// The test of the side panel narrows the window to 600 pixels, so the size is set again before
// each test.
beforeEach(() => page.viewport(1200, 800))

/**
 * Without a platform, a new test platform is used. `remote` only decides whether the server is
 * also passed as the canonical local one.
 */
interface AppOptions {
  platform?: Platform
  slots?: SessionSlots
  /** Whether the server is on another computer. */
  remote?: boolean
}

/**
 * Mounts the interface at `href` and resolves once `Probe` has run inside its providers. The
 * result lets a test navigate with `go`, read the current address, and inspect the tabs, the
 * servers and the IDs of deleted sessions.
 */
async function openApp(server: TestServer, href: string, options: AppOptions = {}) {
  const key = ServerConnection.key(server.connection)
  const history = createMemoryHistory()
  // Replaces the history's first entry instead of adding one. Otherwise, going back from `href`
  // could reach an address that the test never opened.
  history.set({ value: href, replace: true })
  const Router = (props: RouterProps) => <MemoryRouter {...props} history={history} />
  // The contexts exist only below the providers of `AppInterface`, so `Probe` hands them out
  // through this promise.
  const contexts = Promise.withResolvers<{ tabs: Tabs; servers: ReturnType<typeof useServer> }>()
  const deletedIDs: string[] = []
  function Probe() {
    onSessionDeleted(({ id }) => deletedIDs.push(id))
    contexts.resolve({ tabs: useTabs(), servers: useServer() })
    return null
  }

  const view = () => (
    <DialogProvider>
      <Suspense>{null}</Suspense>
      <Workbench>
        <SessionSlotsProvider {...options.slots}>
          <AppInterface
            defaultServer={key}
            canonicalLocalServer={options.remote ? undefined : key}
            servers={[server.connection]}
            router={Router}
          >
            <Probe />
          </AppInterface>
        </SessionSlotsProvider>
      </Workbench>
    </DialogProvider>
  )
  const { container, unmount } = await mount(view, { platform: options.platform ?? createTestPlatform() })
  // Gives the container the height of the window, so that tests can compare the positions of
  // panels.
  container.style.height = "100vh"
  // Without `replace`, each call adds an entry to the history, as following a link does. The test
  // of going back depends on this.
  const go = (value: string) => history.set({ value })
  return { ...(await contexts.promise), unmount, key, go, address: () => history.get(), deletedIDs }
}

test("the address of a directory opens a draft, and addresses without a directory share one empty draft", async () => {
  const server = await startServer()
  const { go, address, tabs } = await openApp(server, `/${base64Encode(server.directory)}/session?prompt=写引言`)
  await expect.element(editor).toHaveTextContent("写引言")
  await expect.element(editor).toHaveFocus()
  expect(tabs.store).toMatchObject([{ type: "draft", directory: server.directory }])

  // None of these leads to a known directory: a plain new session, a draft that doesn't exist, a
  // server key that isn't valid, and a path of no known form.
  for (const href of ["/new-session", "/new-session?draftId=gone", "/server/!/session/ses_1", "/a/b/c/d/e"]) {
    go(href)
    // The first round creates the second tab. In later rounds the length is already 2 and must
    // stay so, which shows that the same empty draft is used again.
    await expect.poll(() => tabs.store.length).toBe(2)
    const [, blank] = tabs.store
    await expect.poll(address).toBe(tabHref(blank!))
    // Leaves the empty draft, so that the next address has to lead back to it, and checks that the
    // first draft has kept its text.
    go(tabHref(tabs.store[0]!))
    await expect.element(editor).toHaveTextContent("写引言")
  }
})

test("going back skips deleted conversations, and never creates an empty tab", async () => {
  const server = await startServer()
  const { go, address, tabs, key, deletedIDs } = await openApp(server, "/")
  await expect.element(editor).toBeVisible()
  // The start page has become a draft by now. Its address is the oldest place that going back can
  // reach.
  const draft = address()
  const first = await createSession(server, { title: "引言" })
  const second = await createSession(server, { title: "方法" })
  const third = await createSession(server, { title: "结论" })
  for (const id of [first, second, third]) {
    go(sessionHref(key, id))
    // Waits for each conversation to become the current tab before the next is opened, so that all
    // three are really visited in order.
    await expect.poll(() => tabs.current()).toMatchObject({ sessionId: id })
  }
  await server.client.session.delete({ sessionID: second })
  // The deletion reaches the page as an event of the server. Going back before it arrives could
  // still open the second conversation.
  await expect.poll(() => deletedIDs).toEqual([second])
  // From the third conversation, the first step skips the second and reaches the first, the next
  // reaches the draft, and the last finds nothing earlier and stays there.
  for (const expected of [sessionHref(key, first), draft, draft]) {
    // `[[` types a single `[`, because one bracket alone would begin the name of a key. The
    // shortcut is therefore Control and `[`.
    await userEvent.keyboard("{Control>}[[{/Control}")
    await expect.poll(address).toBe(expected)
  }
  // The draft and three conversations. Deleting a conversation doesn't close its tab by itself,
  // and going back has added none.
  expect(tabs.store).toHaveLength(4)
})

test("the local data of a deleted conversation is removed after its page with the unsent text is closed", async () => {
  const server = await startServer()
  const disk = createDisk()
  const sessionID = await createSession(server)
  const platform = createTestPlatform({}, disk)
  await openApp(server, sessionHref(ServerConnection.key(server.connection), sessionID), { platform })
  const store = storeName("session", "local", server.directory, sessionID)
  // Lists the keys of drafts before those of other items, which gives the fixed order that is
  // expected below: first the prompt, then the answer to the question.
  const storedKeys = () => [...disk.drafts.keys(), ...disk.items.keys()].filter((key) => key.startsWith(store))
  await platform.storage(store).setItem("question:1", "答到一半")
  await userEvent.fill(editor, "写到一半")
  await expect.poll(storedKeys).toEqual([`${store}:prompt`, `${store}:question:1`])

  await server.client.session.delete({ sessionID })
  await expect.element(page.getByRole("button", { name: "把未发送的文字移到新对话" })).toBeVisible()
  // Deliberately not polled: while the page still offers to move the unsent text, both entries
  // must be there. Only closing the tab removes them.
  expect(storedKeys()).toHaveLength(2)
  await page.getByRole("alert").getByRole("button", { name: "关闭标签页" }).click()
  await expect.poll(storedKeys).toEqual([])
})

test("a directory that is opened through a symbolic link is listed once, and its draft gets the real path", async () => {
  const server = await startServer()
  const { servers, tabs, key } = await openApp(server, "/")
  await expect.element(editor).toBeVisible()
  // For the pages, a second path is like a symbolic link: only the server knows that both are the same directory.
  const link = `${server.directory}/../${server.directory.split("/").at(-1)}`
  // For a directory `/tmp/a`, the link is `/tmp/a/../a`. It is opened, touched and used for a
  // draft, so that the list, the last project and the tab each have to be corrected to the real
  // path.
  servers.projects.open(link)
  servers.projects.touch(link)
  await tabs.newDraft({ server: key, directory: link }, "写引言")
  await expect.poll(() => servers.projects.list()).toMatchObject([{ worktree: server.directory }])
  expect(servers.projects.last()).toBe(server.directory)
  await expect.poll(() => tabs.current()).toMatchObject({ type: "draft", directory: server.directory })
  await expect.element(editor).toHaveTextContent("写引言")
})

test("an old address of a subagent's session opens it in the tab of its root", async () => {
  const server = await startServer()
  const root = await createSession(server)
  const child = await createSession(server, { parentID: root })
  const { address, tabs, key } = await openApp(server, legacySessionHref(server.directory, child))
  await expect.poll(address).toBe(sessionHref(key, child))
  // The address keeps the ID of the child, while the tab belongs to the root. A subagent's session
  // thus gets no tab of its own.
  await expect.poll(() => tabs.current()).toMatchObject({ sessionId: root })
  expect(tabs.store).toHaveLength(1)
})

test("a missing session shows an error, and the next session and the rest of the page work", async () => {
  const server = await startServer()
  const first = await createSession(server, { title: "引言" })
  const second = await createSession(server, { title: "结论" })
  let pages = 0
  // Counts how often the provider is created, then renders its children unchanged.
  const workspaceProvider = (props: ParentProps) => (pages++, (<>{props.children}</>))
  const key = ServerConnection.key(server.connection)
  const { go, tabs } = await openApp(server, sessionHref(key, "ses_gone"), { slots: { workspaceProvider } })
  await expect.element(page.getByText("找不到这个对话")).toBeVisible()

  for (const [id, title] of [
    [first, "引言"],
    [second, "结论"]
  ] as const) {
    go(sessionHref(key, id))
    await expect.element(page.getByRole("main").getByText(title)).toBeVisible()
  }
  await userEvent.fill(editor, "只属于结论")
  // Both conversations have been shown by now. Returning to the first must change the content, but
  // not create the provider again, so the count has to stay the same.
  const before = pages
  go(sessionHref(key, first))
  await expect.element(page.getByRole("main").getByText("引言")).toBeVisible()
  await expect.element(editor).not.toHaveTextContent("只属于结论")
  expect(pages).toBe(before)

  await server.client.session.delete({ sessionID: first })
  await expect.element(page.getByText("找不到这个对话")).toBeVisible()
  await page.getByRole("alert").getByRole("button", { name: "关闭标签页" }).click()
  await expect.element(editor).toHaveTextContent("只属于结论")
  // `toMatchObject` also compares the length of an array, so this proves that neither the missing
  // session nor the deleted one has a tab left.
  expect(tabs.store).toMatchObject([{ sessionId: second }])

  await server.client.session.delete({ sessionID: second })
  await page.getByRole("button", { name: "把未发送的文字移到新对话" }).click()
  await expect.element(editor).toHaveTextContent("只属于结论")
  // The draft takes the place of the deleted conversation's tab, so there is again exactly one.
  await expect.poll(() => tabs.store).toMatchObject([{ type: "draft" }])
})

// The address and the steps are equal in both runs. Only `remote` differs: a session missing on
// the local server counts as deleted and loses its text, while on another address the text is
// kept.
test.each([
  { place: "this computer's server", remote: false, left: 0 },
  { place: "an address where another server may answer by now", remote: true, left: 1 }
])("a conversation deleted while no page was open, on $place, leaves $left unsent texts", async ({ remote, left }) => {
  const server = await startServer()
  const disk = createDisk()
  const id = await createSession(server, { title: "引言" })
  const href = sessionHref(ServerConnection.key(server.connection), id)
  // Both calls share the disk but get a new platform, like an application that is closed and
  // started again.
  const open = () => openApp(server, href, { platform: createTestPlatform({}, disk), remote })
  const unsent = () => [...disk.drafts.values()].filter((text) => text.includes("没有发出"))

  const earlier = await open()
  await expect.element(page.getByRole("main").getByText("引言")).toBeVisible()
  await userEvent.fill(editor, "没有发出")
  // The text must be on the disk before the page is unmounted, or there would be nothing left to
  // remove or keep.
  await expect.poll(unsent).toHaveLength(1)
  // Unmounted before the deletion, so no page hears of it. The second page has to find out by
  // itself that the conversation is gone.
  earlier.unmount()
  await server.client.session.delete({ sessionID: id })

  const { tabs } = await open()
  await page.getByRole("alert").getByRole("button", { name: "关闭标签页" }).click()
  await expect.poll(() => tabs.store).toMatchObject([{ type: "draft" }])
  await expect.poll(unsent).toHaveLength(left)
})

test("the message of a draft waits until its file is read, even if another tab was opened meanwhile", async () => {
  const server = await startServer()
  const scan = Promise.withResolvers<File>()
  await server.model.say("好")
  // The picker reports a name and a size at once, but `read` stays pending until the test resolves
  // `scan`. This holds the attachment in its reading state for as long as needed.
  const files = [{ name: "扫描.pdf", size: 40_000_000, read: () => scan.promise }]
  const platform = createTestPlatform({ openAttachmentPickerDialog: async (_, onFiles) => void onFiles(files) })
  const { go, address } = await openApp(server, `/${base64Encode(server.directory)}/session?prompt=读`, { platform })
  await expect.element(editor).toHaveTextContent("读")
  const draft = address()
  await userEvent.keyboard("{Control>}u{/Control}")
  const reading = page.getByRole("listitem").filter({ hasText: "扫描.pdf正在读取…" })
  await expect.element(reading).toBeVisible()

  // Switches to an empty draft and back while the file is being read. The attachment belongs to
  // its draft: it must not appear in the other one, and must still be reading on return.
  go("/new-session")
  await expect.element(editor).toHaveTextContent("")
  await expect.element(reading).not.toBeInTheDocument()
  go(draft)
  await expect.element(reading).toBeVisible()
  await userEvent.click(editor)
  // Sends before the content is there. The file is resolved only afterwards, so the message has to
  // wait for it.
  await userEvent.keyboard("{Enter}")
  scan.resolve(new File(["%PDF"], "扫描.pdf"))
  async function sent() {
    // There is no session until the message is sent. The result is then undefined, and the poll
    // below tries again.
    const [session] = (await server.client.session.list()).data
    return session && (await server.client.session.messages({ sessionID: session.id })).data[0]?.parts
  }
  // The server adds that it is no complete PDF.
  await expect.poll(async () => (await sent())?.slice(0, 2)).toMatchObject([{ text: "读" }, { filename: "扫描.pdf" }])
})

test("while a first message begins a conversation, the text box stays, with its focus and its suggestions", async () => {
  const server = await startServer({ files: { "docs/a.md": "甲" } })
  await server.model.say("好")
  // Holds back the request that creates the session, so that the test can type between sending the
  // message and the change of address.
  const creation = Promise.withResolvers<void>()
  const platform = createTestPlatform({
    fetch: interceptFetch(/^POST \/session$/, (pass) => creation.promise.then(pass))
  })
  const { address } = await openApp(server, `/${base64Encode(server.directory)}`, { platform })
  await userEvent.fill(editor, "写引言")
  await userEvent.keyboard("{Enter}")
  await expect.element(editor).toHaveTextContent("")
  // Keeps the element itself, because a locator would also find a text box that was created anew.
  const box = editor.element()
  await userEvent.keyboard("看 @a.")
  creation.resolve()
  await expect.poll(address).toContain("/session/ses_")
  expect(editor.element() === box && document.activeElement === box).toBe(true)
  await userEvent.keyboard("{Enter}")
  await expect.element(editor.getByText("@docs/a.md")).toBeVisible()
})

test("if the server can't load the directory or the agents, the page offers a retry and keeps the prompt", async () => {
  const server = await startServer()
  // Decides which requests fail, and is changed twice: first the directory and the agents, then
  // only the agents, at last none. The `$` limits it to paths that end in these names.
  let broken: RegExp | undefined = /\/(path|agent)$/
  const platform = createTestPlatform({
    async fetch(input, init) {
      const { pathname } = new URL(input instanceof Request ? input.url : input)
      return broken?.test(pathname) ? Response.json({}, { status: 400 }) : fetch(input, init)
    }
  })
  const { address, servers, tabs } = await openApp(server, "/", { platform })
  const retry = page.getByRole("main").getByRole("button", { name: "重试" })
  await expect.element(retry).toBeVisible()

  // The directory can be loaded now, so the retry leads to a draft, but preparing a conversation
  // still fails for lack of agents.
  broken = /\/agent$/
  await retry.click()
  await expect.poll(address).toContain("/new-session")
  await tabs.newDraft({ server: servers.key(), directory: server.directory })
  await expect.element(page.getByText(/^无法准备对话/)).toBeVisible()
  await userEvent.fill(editor, "别丢了")
  await userEvent.keyboard("{Enter}")
  await expect.element(retry).toBeVisible()
  // The failed attempt to send must leave the text in place. Below, Enter alone sends it again
  // once the server works.
  await expect.element(editor).toHaveTextContent("别丢了")

  broken = undefined
  await server.model.say("没有丢")
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByText("没有丢")).toBeVisible()
  expect(address()).toContain("/session/ses_")
})

test("without the cloud, a new conversation uses a model of the user", async () => {
  const server = await startServer()
  // Reports a failed network for each check. The conversation must still begin, with the answer of
  // the test model.
  const checkConnection = async () => ({ ok: false, code: "network" }) as const
  await openApp(server, `/${base64Encode(server.directory)}`, { slots: { checkConnection } })
  await server.model.say("不用联网")
  await userEvent.fill(editor, "写引言")
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByText("不用联网")).toBeVisible()
})

test("a draft can be moved to another project with the keyboard, but keys of an input method are ignored", async () => {
  // The files only serve to create the two directories that become projects.
  const server = await startServer({ files: { "基金/申请书.md": "", "综述/提纲.md": "" } })
  const { servers, tabs } = await openApp(server, `/${base64Encode(server.directory)}`)
  await userEvent.fill(editor, "带着这句话")
  for (const name of ["基金", "综述"]) servers.projects.open(`${server.directory}/${name}`)

  await userEvent.keyboard("{Control>}{Shift>}O{/Shift}{/Control}")
  await expect.element(search).toHaveFocus()
  // While an input method composes text, these keys belong to it. Otherwise they would move the
  // mark, choose a project or close the menu, and the check below would fail.
  for (const key of ["ArrowDown", "Enter", "Escape"])
    search.element().dispatchEvent(new KeyboardEvent("keydown", { key, isComposing: true, bubbles: true }))
  await expect.element(page.getByRole("menuitemradio", { name: "综述" })).toHaveAttribute("data-active")

  await userEvent.keyboard("{Escape}")
  await expect.element(editor).toHaveFocus()
  // The title has to match exactly, because the paths of the two other projects begin with this
  // directory.
  const project = page.getByRole("main").getByTitle(server.directory, { exact: true })
  project.element().focus()
  // Escape returns the focus to where the menu was opened from, here the project's button and
  // before that the text box. The last Enter opens the menu again for the search.
  for (const [key, focused] of [
    ["{Enter}", search],
    ["{Escape}", project],
    ["{Enter}", search]
  ] as const) {
    await userEvent.keyboard(key)
    await expect.element(focused).toHaveFocus()
  }
  await userEvent.fill(search, "基")
  expect(page.getByRole("menuitemradio").elements()).toHaveLength(1)
  await userEvent.keyboard("{Enter}")

  await expect.element(page.getByRole("main").getByRole("button", { name: "基金" })).toBeVisible()
  // Still one tab: the draft itself has moved to the other directory and kept its text, and no
  // second draft was created.
  expect(tabs.store).toMatchObject([{ directory: `${server.directory}/基金` }])
  await expect.element(editor).toHaveTextContent("带着这句话")
  await expect.element(editor).toHaveFocus()
})

test("the side panel and the terminal are beside the conversation, and replace it in a narrow window", async () => {
  const server = await startServer()
  // Takes the place of the workspace provider, so it runs within the page of the session and opens
  // both panels before it returns the children.
  function OpenPanels(props: ParentProps) {
    const { view } = useSessionLayout()
    view().reviewPanel.open()
    view().terminal.open()
    return <>{props.children}</>
  }
  const href = sessionHref(ServerConnection.key(server.connection), await createSession(server))
  await openApp(server, href, { slots: { workspaceProvider: OpenPanels, terminal: () => <pre>终端</pre> } })
  const side = page.getByRole("region", { name: "更改与文件" })
  const terminal = page.getByText("终端")
  const box = (locator: typeof side) => locator.element().getBoundingClientRect()
  await expect.element(side).toBeVisible()
  await expect.element(editor).toBeVisible()
  // A positive difference means that the panel begins to the right of the text box. It is polled,
  // because the layout may still be settling.
  await expect.poll(() => box(side).left - box(editor).right).toBeGreaterThan(0)
  expect(box(terminal).top).toBeGreaterThan(box(side).bottom)

  await page.viewport(600, 800)
  // In the narrow window the conversation is taken out of the page, not merely covered, and the
  // panel gets more than 500 of the 600 pixels.
  await expect.element(editor).not.toBeInTheDocument()
  expect(box(side).width).toBeGreaterThan(500)
  expect(box(terminal).top).toBeGreaterThan(box(side).bottom)

  await userEvent.keyboard("{Control>}l{/Control}")
  await expect.element(editor).toHaveFocus()
})

test.for(["by the shortcut", "by the button"])("the review opened %s says that there are no changes", async (how) => {
  const server = await startServer()
  await openApp(server, sessionHref(ServerConnection.key(server.connection), await createSession(server)))
  // The shortcut has an effect only after the page is there, so the test waits for the text box
  // first.
  await expect.element(editor).toBeVisible()
  if (how === "by the button") await page.getByRole("button", { name: "显示或隐藏侧面板" }).click()
  else await userEvent.keyboard("{Control>}{Shift>}R{/Shift}{/Control}")
  await expect.element(page.getByText("助手还没有更改文件")).toBeVisible()
})

test("without snapshots, the page doesn't say that the last turn has changed nothing", async () => {
  const server = await startServer({ config: { snapshot: false } })
  const sessionID = await createSession(server)
  // The model first calls the tool that writes a file, then answers. The turn has therefore
  // changed something, and a page that claims otherwise would be wrong.
  await server.model.say({ call: "write", with: { filePath: "摘要.md", content: "绿地" } }, "写好了")
  await server.client.session.prompt({ sessionID, parts: [{ type: "text", text: "写摘要" }] })
  await openApp(server, sessionHref(ServerConnection.key(server.connection), sessionID))
  await expect.element(page.getByText("写好了")).toBeVisible()
  await userEvent.keyboard("{Control>}{Shift>}R{/Shift}{/Control}")
  await expect.element(page.getByText("没有记录助手最近的更改")).toBeVisible()
})
