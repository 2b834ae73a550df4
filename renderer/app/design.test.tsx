/*
 * Runs the whole app in a browser against test servers and checks what survives a change of the
 * design, a restart, or a move to another server. `openApp` mounts the app and returns accessors
 * to its contexts, and the tests act through these and through the page. A restart is an `unmount`
 * followed by a second `openApp` with the same disk, which carries over what the first run stored.
 * After a switch, the tests wait for `rail` to appear (classic design) or disappear (second
 * design) before they rely on the new page.
 */
import { useLocation, useNavigate } from "@solidjs/router"
import { type ParentProps, Suspense } from "solid-js"
import { beforeEach, expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { AppInterface } from "#renderer/app/providers.tsx"
import { createDesktopMemoryRouter } from "#renderer/app/start/router.tsx"
import { Workbench } from "#renderer/app/workbench.tsx"
import { DialogProvider, useDialog } from "#renderer/kit/dialog/stack.tsx"
import { ThemeProvider } from "#renderer/kit/theme/theme-context.tsx"
import { toasts } from "#renderer/kit/toast/toast.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { legacyNewSessionHref, legacySessionHref } from "#renderer/state/route/address.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { createDisk, createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { startServer, type TestServer } from "#renderer/test/server.ts"
import { createSession } from "#renderer/test/state.tsx"
import "#renderer/style.css"

/**
 * Locators search the page anew at each use, so these two keep working after the interface has
 * been rebuilt. The names are Chinese, so the tests depend on the app running in that language.
 */
const editor = page.getByRole("textbox", { name: "消息" })
const rail = page.getByRole("button", { name: "快捷键" })

beforeEach(() => page.viewport(1400, 800))

/** Returns the contexts of the current design, which change with every switch. */
async function openApp(server: TestServer, disk = createDisk()) {
  // Collects the origin of each request made through the platform, so that a test can prove that
  // no other server was contacted.
  const asked = new Set<string>()
  // DELETE requests wait for this promise. It is resolved at first, so they pass straight through,
  // and a test can put a pending one in its place to hold a deletion open. It sits in an object
  // because `observedFetch` must read the current promise at the time of the request.
  const network = { deletion: Promise.resolve() }
  const observedFetch: typeof fetch = async (input, init) => {
    // `fetch` accepts a string, a URL or a request. Converting them first gives one place to read
    // the address and the method, with `init` already applied.
    const request = new Request(input, init)
    asked.add(new URL(request.url).origin)
    if (request.method === "DELETE") await network.deletion
    return fetch(request)
  }
  const platform = createTestPlatform({ fetch: observedFetch }, disk)
  const { router, startOn } = await createDesktopMemoryRouter(platform)
  const key = ServerConnection.key(server.connection)
  let shown!: ReturnType<typeof use>
  const use = () => ({
    tabs: useTabs(),
    settings: useSettings(),
    location: useLocation(),
    navigate: useNavigate(),
    dialog: useDialog(),
    servers: useServer(),
    bundle: useGlobal().ensureServerCtx(server.connection)
  })
  // The hooks need the contexts of the app, so they are called in a component inside it. When a
  // switch builds the interface again, this runs again and replaces `shown`.
  const Probe = () => void (shown = use())
  const Wrapper = (props: ParentProps) => (
    <ThemeProvider>
      <DialogProvider>
        <Suspense>{null}</Suspense>
        <Workbench>{props.children}</Workbench>
      </DialogProvider>
    </ThemeProvider>
  )
  const view = () => (
    <AppInterface
      defaultServer={key}
      canonicalLocalServer={key}
      servers={[server.connection]}
      router={router}
      onServerChosen={startOn}
    >
      <Probe />
    </AppInterface>
  )
  const { container, unmount } = await mount(view, { platform, wrapper: Wrapper })
  container.style.height = "100vh"
  // Stays pending until the interface has rendered the probe. Tests that start with a server that
  // is down therefore have to choose another server before they await `openApp`.
  await expect.poll(() => shown).toBeDefined()
  const address = () => shown.location.pathname + shown.location.search
  // `shown` is returned as a function because the object behind it is replaced. A test that kept
  // the result of one call would go on using the contexts of the previous design.
  return { key, asked, network, address, shown: () => shown, unmount }
}

test("a change of the design keeps the tabs, the typed text, the address, and a setting that was just changed", async () => {
  const server = await startServer()
  const { key, asked, address, shown } = await openApp(server)
  const sessionId = await createSession(server, { title: "引言" })
  // Two conversations are opened, so the comparison of the tabs below also covers their order.
  for (const id of [sessionId, await createSession(server, { title: "结论" })])
    shown().tabs.addSessionTab({ server: key, sessionId: id })

  const openDraft = () => shown().tabs.newDraft({ server: key, directory: server.directory })
  const openSession = () => shown().tabs.select({ type: "session", server: key, sessionId })
  // The rounds cover both kinds of tabs, a draft and a conversation. Each has its own sound, so
  // the second round can't pass with the value left over from the first.
  for (const [open, text, sound] of [
    [openDraft, "写到一半", "nope-01"],
    [openSession, "接着写", "nope-02"]
  ] as const) {
    await open()
    // In the second round, the editor may still show the draft when the conversation is selected.
    // Without this wait, the text could be typed into the wrong one.
    await expect.element(editor).not.toHaveTextContent("写到一半")
    await userEvent.fill(editor, text)
    // The tabs are turned into a string because the store itself changes later, and a reference to
    // it would be equal to itself in any case.
    const before = [JSON.stringify(shown().tabs.store), address()]
    // Nothing is awaited between these two changes, so the new sound has to survive a switch that
    // follows immediately.
    shown().settings.sounds.setAgent(sound)
    shown().settings.general.setNewLayoutDesigns(false)
    await expect.element(rail).toBeVisible()
    await expect.element(editor).toHaveTextContent(text)
    shown().settings.general.setNewLayoutDesigns(true)
    await expect.element(rail).not.toBeInTheDocument()
    await expect.element(editor).toHaveTextContent(text)
    // The tabs and the address are polled together, since they may settle a little after the
    // editor has appeared.
    await expect.poll(() => [JSON.stringify(shown().tabs.store), address()]).toEqual(before)
    expect(shown().settings.sounds.agent()).toBe(sound)
  }
  // Covers both rounds and all four switches: the requests went to the one server that was passed
  // in.
  expect([...asked]).toEqual([new URL(server.connection.http.url).origin])
})

test("a change of the design in another window is applied after the dialogs of this one are closed", async () => {
  const { shown } = await openApp(await startServer())
  const field = page.getByRole("textbox", { name: "接口地址" })
  await expect.element(editor).toBeVisible()
  await shown().dialog.show(() => <input aria-label="接口地址" />)
  await userEvent.fill(field, "https://模型")
  shown().settings.general.setNewLayoutDesigns(false)
  // The setting has its new value at once, while the checks below show that the page still has the
  // old design.
  expect(shown().settings.current.general.newLayoutDesigns).toBe(false)
  // Gives a switch that comes too early one frame to show up. Otherwise, the checks below could
  // pass just because nothing had been rendered yet.
  await new Promise(requestAnimationFrame)
  await expect.element(field).toHaveValue("https://模型")
  // `query` looks once and doesn't wait, which is right here: the rail must be absent now, while
  // the dialog is open.
  expect(rail.query()).toBeNull()
  shown().dialog.close()
  await expect.element(rail).toBeVisible()
})

test("after a change of the design, a workspace is still being deleted, and the user stays on the page", async () => {
  const server = await startServer({ files: { "引言.md": "# 引言" } })
  // A worktree needs a commit to start from. The name and the email are part of the command, so
  // the commit doesn't depend on the git configuration of the machine.
  const command = "git init -q && git add . && git -c user.name=t -c user.email=t@t commit -qm 初稿"
  const sessionID = await createSession(server)
  await server.client.session.shell({ sessionID, agent: "build", command })
  await server.client.instance.dispose()
  const { directory } = (await server.client.worktree.create()).data
  const { network, shown, address } = await openApp(server)
  // Taken once and still used after the switches. The test relies on these objects of the server
  // outliving the design, because they hold the state of the running deletion.
  const { projects, sdk, sync } = shown().bundle
  projects.open(server.directory)
  // Joins the workspaces of all projects in one list, so a single workspace gives `[directory]`
  // and a finished deletion gives `[]`.
  const workspaces = () => sync.data.project.flatMap(({ sandboxes }) => sandboxes)
  await expect.poll(workspaces).toEqual([directory])

  shown().settings.general.setNewLayoutDesigns(false)
  await page.getByRole("button", { name: "显示或隐藏侧边栏" }).click()
  await expect.element(editor).toBeVisible()
  const panel = page.getByRole("main")
  // Several buttons have this name. The first one leads to the menu that turns workspaces on, and
  // the last one, used further down, to the menu that deletes the workspace.
  await panel.getByRole("button", { name: "更多选项" }).first().click()
  await page.getByRole("menuitem", { name: "使用工作区" }).click()
  // Must be in place before the deletion is confirmed. Otherwise, the request would pass at once,
  // and the switch would come after the end of the deletion.
  const deletion = Promise.withResolvers<void>()
  network.deletion = deletion.promise
  await panel.getByRole("button", { name: /^工作区/ }).hover()
  await panel.getByRole("button", { name: "更多选项" }).last().click()
  await page.getByRole("menuitem", { name: "删除" }).click()
  await page.getByRole("button", { name: "删除工作区" }).click()
  // Makes sure that the deletion has begun before the design changes.
  await expect.poll(() => sdk.worktrees.busy(directory)).toBe(true)

  shown().settings.general.setNewLayoutDesigns(true)
  await expect.element(rail).not.toBeInTheDocument()
  await expect.element(editor).toBeVisible()
  // Read after the switch but before the deletion ends, so the last check finds out whether the
  // end of the deletion moves the user to another page.
  const before = address()
  expect(sdk.worktrees.busy(directory)).toBe(true)
  deletion.resolve()
  await expect.poll(() => [sdk.worktrees.busy(directory), workspaces()]).toEqual([false, []])
  expect(address()).toBe(before)
})

test("a conversation of another server opens with that server, also after a restart", async () => {
  const [own, other] = await Promise.all([startServer(), startServer()])
  const sessionId = await createSession(other, { title: "在实验室" })
  const disk = createDisk()
  const { shown, address, unmount } = await openApp(own, disk)
  // The app was started with its own server alone, so the other one has to be added before a tab
  // can refer to it.
  shown().servers.store(other.connection)
  const server = ServerConnection.key(other.connection)
  await expect.element(editor).toBeVisible()
  shown().tabs.select(shown().tabs.addSessionTab({ server, sessionId }))
  // The search is limited to the main area, so a title in a tab or a list elsewhere can't satisfy
  // it.
  const title = page.getByRole("main").getByText("在实验室").first()
  await expect.element(title).toBeVisible()
  // The address in the second design. The last check compares it after a switch to the classic
  // design, a restart, and the switch back.
  const before = address()

  shown().settings.general.setNewLayoutDesigns(false)
  await expect.element(rail).toBeVisible()
  await expect.element(title).toBeVisible()
  expect(shown().servers.key()).toBe(server)
  unmount()

  // `own` is passed as the default server again, so the key expected below can only come from what
  // the first run stored on the disk.
  const next = await openApp(own, disk)
  await expect.element(title).toBeVisible()
  expect(next.shown().servers.key()).toBe(server)
  next.shown().settings.general.setNewLayoutDesigns(true)
  await expect.element(rail).not.toBeInTheDocument()
  await expect.element(title).toBeVisible()
  await expect.poll(next.address).toBe(before)
})

test.for(["second", "classic"])(
  "who turns from a server that is down to another one begins there, in the %s design",
  async (design) => {
    const down = await startServer()
    const other = await startServer()
    const disk = createDisk()
    const sessionId = await createSession(down, { title: "在实验室" })
    const { key, shown, unmount } = await openApp(down, disk)
    await expect.element(editor).toBeVisible()
    shown().servers.store(other.connection)
    shown().settings.general.setNewLayoutDesigns(design === "second")
    if (design === "classic") await expect.element(rail).toBeVisible()
    // Leaves the app on a conversation of the server that is about to go down, which is the place
    // that the next start would return to.
    shown().tabs.select({ type: "session", server: key, sessionId })
    await expect.element(page.getByRole("main").getByText("在实验室").first()).toBeVisible()
    unmount()

    // Cut after the first run has ended, so the next start finds the server down from its
    // beginning.
    await down.relay.cut()
    // Not awaited yet: `openApp` waits for the interface, and that appears after the click below
    // has chosen a server that responds.
    const opening = openApp(down, disk)
    await page.getByRole("button", { name: new URL(other.connection.http.url).host }).click()
    const next = await opening
    await expect.element(editor).toBeVisible()
    // The conversation exists on the unreachable server alone, so its address must not be carried
    // over to the other one.
    expect(next.address()).not.toContain(sessionId)
    expect(next.shown().servers.key()).toBe(ServerConnection.key(other.connection))
  }
)

test.for(["second", "classic"])(
  "a draft for a server that is down can be continued on another one, in the %s design",
  async (design) => {
    const down = await startServer()
    const other = await startServer()
    const disk = createDisk()
    const { key, shown, unmount } = await openApp(down, disk)
    await expect.element(editor).toBeVisible()
    shown().servers.store(other.connection)
    shown().settings.general.setNewLayoutDesigns(design === "second")
    if (design === "classic") await expect.element(rail).toBeVisible()
    const { draftID } = await shown().tabs.newDraft({ server: key, directory: down.directory }, "写到一半")
    // The next start knows just what is on the disk. Both the text and the address of the draft
    // must be there before the app is unmounted, or the test would depend on the timing of the
    // writes.
    await expect.poll(() => [...disk.drafts.values()].join()).toContain("写到一半")
    await expect.poll(() => [...disk.items.values()].join()).toContain(`draftId=${draftID}`)
    unmount()

    await down.relay.cut()
    const opening = openApp(down, disk)
    await page.getByRole("button", { name: new URL(other.connection.http.url).host }).click()
    const next = await opening
    await expect.element(editor).toHaveTextContent("写到一半")
    const server = ServerConnection.key(other.connection)
    expect(next.shown().servers.key()).toBe(server)
    // The draft keeps its ID while its server changes, so it is the same draft that was moved.
    expect(next.shown().tabs.store).toContainEqual(expect.objectContaining({ draftID, server }))
  }
)

test.for(["is chosen for its project", "replaces one that is down"])(
  "in the classic design, what was written on a directory's page moves to another server that %s",
  async (occasion) => {
    const own = await startServer()
    // The file makes the folder exist on the second server, where it is opened as a project below.
    const other = await startServer({ files: { "基金/a.md": "" } })
    const disk = createDisk()
    const { address, shown, unmount } = await openApp(own, disk)
    await expect.element(editor).toBeVisible()
    shown().servers.store(other.connection)
    const server = ServerConnection.key(other.connection)
    shown().servers.projects.forServer(server).open(`${other.directory}/基金`)
    shown().settings.general.setNewLayoutDesigns(false)
    await expect.element(rail).toBeVisible()
    shown().navigate(legacyNewSessionHref(own.directory))
    // Opening the page of a directory creates a draft and adds its ID to the address. Typing waits
    // for this and for the focus, so that the text goes into that draft.
    await expect.poll(address).toContain(`${legacyNewSessionHref(own.directory)}?draftId=`)
    await expect.element(editor).toHaveFocus()
    await userEvent.fill(editor, "写到一半")

    // The checks at the end serve both cases. They read the first app if the project was chosen in
    // it, and the restarted one otherwise.
    let now = shown
    if (occasion === "is chosen for its project") {
      // Opens the menu of projects from the keyboard. The project chosen in it belongs to the
      // other server, so the choice changes the server too.
      await userEvent.keyboard("{Control>}{Shift>}o{/Shift}{/Control}")
      await page.getByRole("menuitemradio", { name: "基金" }).click()
    } else {
      await expect.poll(() => [...disk.drafts.values()].join()).toContain("写到一半")
      unmount()
      await own.relay.cut()
      const opening = openApp(own, disk)
      await page.getByRole("button", { name: new URL(other.connection.http.url).host }).click()
      now = (await opening).shown
    }
    await expect.poll(() => now().servers.key()).toBe(server)
    await expect.element(editor).toHaveTextContent("写到一半")
    // The directory has to change along with the server, because the first one belongs to the
    // server that was left.
    expect(now().tabs.store).toContainEqual(expect.objectContaining({ server, directory: `${other.directory}/基金` }))
    // Counts the copies of the text: one copy splits the stored drafts into two parts, and a copy
    // left behind by the move would make it three.
    await expect.poll(() => [...disk.drafts.values()].join().split("写到一半")).toHaveLength(2)
  }
)

test("in the classic design, a draft moves to the folder of the same path on another server", async () => {
  const [own, other] = await Promise.all([startServer(), startServer()])
  const { key, shown } = await openApp(own)
  await expect.element(editor).toBeVisible()
  shown().servers.store(other.connection)
  shown().settings.general.setNewLayoutDesigns(false)
  await expect.element(rail).toBeVisible()
  const { draftID } = await shown().tabs.newDraft({ server: key, directory: own.directory }, "写到一半")
  await expect.element(editor).toHaveTextContent("写到一半")
  const server = ServerConnection.key(other.connection)
  // Just the server is replaced, so the draft keeps the directory path that it had on the first
  // one.
  shown().tabs.updateDraft(draftID, { server })
  await expect.poll(() => shown().servers.key()).toBe(server)
  await expect.element(editor).toHaveTextContent("写到一半")
})

test("in the classic design, allowing everything before the first message says that it applies to the directory", async () => {
  const server = await startServer()
  const { shown } = await openApp(server)
  shown().settings.general.setNewLayoutDesigns(false)
  await expect.element(rail).toBeVisible()
  shown().navigate(legacyNewSessionHref(server.directory))
  await expect.element(page.getByRole("heading", { name: "新对话" })).toBeVisible()
  await userEvent.keyboard("{Control>}{Shift>}A{/Shift}{/Control}")
  // The message names the folder by the last part of its path, so `/tmp/a` would appear as `a`.
  const folder = server.directory.split("/").at(-1)
  // There is no toast at first. The optional access then gives undefined, the check fails, and the
  // poll tries again.
  await expect.poll(() => toasts()[0]?.options().description).toContain(`“${folder}”的所有对话`)
})

test("in the classic design, a link to a directory inserts its text, even if the directory is open", async () => {
  const server = await startServer()
  const { shown, address } = await openApp(server)
  shown().settings.general.setNewLayoutDesigns(false)
  await expect.element(rail).toBeVisible()
  await expect.element(editor).toHaveFocus()
  // The first link opens the directory, and the second one arrives while it is already open, when
  // no change of the page would help to insert the text.
  for (const prompt of ["查重", "排版"]) {
    shown().navigate(`${legacyNewSessionHref(server.directory)}?prompt=${prompt}`)
    await expect.element(editor).toHaveTextContent(prompt)
    // The prompt leaves the address once it is used. Waiting for that keeps the next navigation
    // from overlapping with this one.
    await expect.poll(address).not.toContain("prompt")
  }
})

test("in the classic design, an unsent draft opens again in its directory until its text is deleted", async () => {
  const server = await startServer()
  const sessionID = await createSession(server)
  const { key, shown } = await openApp(server)
  await expect.element(editor).toBeVisible()
  await shown().tabs.newDraft({ server: key, directory: server.directory }, "写到一半")
  shown().settings.general.setNewLayoutDesigns(false)
  await expect.element(rail).toBeVisible()
  // Each round starts by checking that the draft is there, so the start of the second round proves
  // that it was opened again after the first.
  for (const text of ["写到一半", ""]) {
    await expect.element(editor).toHaveTextContent("写到一半")
    await userEvent.fill(editor, text)
    shown().navigate(legacySessionHref(server.directory, sessionID))
    // Waits until the draft has left the editor, so that the way back is a real return to the
    // directory.
    await expect.element(editor).not.toHaveTextContent("写到一半")
    shown().navigate(legacyNewSessionHref(server.directory))
    await expect.element(page.getByRole("heading", { name: "新对话" })).toBeVisible()
  }
  await expect.element(editor).not.toHaveTextContent("写到一半")
})

test("in the classic design, the unsent text of a deleted conversation can be moved to a new one", async () => {
  const server = await startServer()
  const sessionID = await createSession(server)
  const { shown } = await openApp(server)
  shown().settings.general.setNewLayoutDesigns(false)
  await expect.element(rail).toBeVisible()
  shown().navigate(legacySessionHref(server.directory, sessionID))
  await expect.poll(() => shown().location.pathname).toContain(sessionID)
  await userEvent.fill(editor, "写到一半")
  // Deleted through the client of the server and not in the interface, so the app has to learn of
  // it from the server while the page is open.
  await server.client.session.delete({ sessionID })
  await page.getByRole("button", { name: "把未发送的文字移到新对话" }).click()
  await expect.element(editor).toHaveTextContent("写到一半")
  expect(shown().location.pathname).not.toContain(sessionID)
})

test("in the classic design, the unsent text of a deleted conversation is removed when its page is closed", async () => {
  const server = await startServer()
  const disk = createDisk()
  const sessionID = await createSession(server, { title: "引言" })
  // Searches both stores of the disk, so the text counts wherever the app has put it.
  const unsent = () => [...disk.drafts.values(), ...disk.items.values()].filter((text) => text.includes("没有发出"))
  const earlier = await openApp(server, disk)
  await expect.element(editor).toBeVisible()
  earlier.shown().settings.general.setNewLayoutDesigns(false)
  await expect.element(rail).toBeVisible()
  earlier.shown().navigate(legacySessionHref(server.directory, sessionID))
  await expect.element(page.getByRole("main").getByText("引言").first()).toBeVisible()
  await userEvent.fill(editor, "没有发出")
  // Proves that the text was stored at all. Without this, the empty result at the end could pass
  // for a text that was never written.
  await expect.poll(unsent).toHaveLength(1)
  // The app is closed before the deletion, so the stored text is still there when the next run
  // opens the conversation.
  earlier.unmount()
  await server.client.session.delete({ sessionID })

  const { shown } = await openApp(server, disk)
  await expect.element(rail).toBeVisible()
  shown().navigate(legacySessionHref(server.directory, sessionID))
  // Choosing a new conversation without moving the text closes the page of the deleted one, after
  // which its text has to disappear from the disk.
  await page.getByRole("alert").getByRole("button", { name: "新对话" }).click()
  await expect.element(editor).toBeVisible()
  await expect.poll(unsent).toEqual([])
})
