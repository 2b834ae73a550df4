/*
 * Tests the sidebar's parts in a real browser page against a test server. `openSidebar` mounts
 * whatever view a test passes, with a project and a context whose callbacks are either mocks or
 * small edits of a local state. The tests then act through roles and visible Chinese labels, and
 * check the page, the mocks, the state or the address. Server events reach the page with a delay,
 * so most checks poll instead of reading once.
 */
import { useLocation } from "@solidjs/router"
import type { JSX } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { createState } from "#renderer/kit/state.ts"
import type { WorkspaceSidebarContext } from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import { createInlineEditorController } from "#renderer/layout/classic/sidebar/inline-editor.tsx"
import { ProjectIcon } from "#renderer/layout/classic/sidebar/project/icon.tsx"
import { SortableWorkspace } from "#renderer/layout/classic/sidebar/workspace/group.tsx"
import { LocalWorkspace } from "#renderer/layout/classic/sidebar/workspace/sessions.tsx"
import { legacyNewSessionHref, legacySessionHref } from "#renderer/state/route/address.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import { mount } from "#renderer/test/platform.tsx"
import { startServer, type TestServer } from "#renderer/test/server.ts"
import { createSession, pageOn, prompt } from "#renderer/test/state.tsx"
import "#renderer/style.css"

const sandbox = "/论文/修订"
const status = (name: string) => page.getByRole("img", { name })
/**
 * The texts of all links on the page in document order, so a view must render no links besides the
 * rows that a test counts.
 */
const titles = () =>
  page
    .getByRole("link")
    .elements()
    .map((link) => link.textContent)

/**
 * Mounts the view and returns the mocks, the state with its updater, and a reader of the current
 * path. Without `href` the page starts at the default address of `pageOn`.
 */
async function openSidebar(
  server: TestServer,
  view: (project: LocalProject, ctx: WorkspaceSidebarContext) => JSX.Element,
  href?: string
) {
  // The sandbox isn't among the open directories, so its group starts collapsed while the
  // project's own is expanded.
  const [state, update] = createState({ name: "修订", busy: false, open: ["", server.directory] })
  const calls = { reset: vi.fn(), archive: vi.fn(async () => {}), prefetch: vi.fn() }
  const project = { worktree: server.directory, expanded: true, sandboxes: [sandbox] }
  let address!: ReturnType<typeof useLocation>
  const ctx: WorkspaceSidebarContext = {
    sidebarExpanded: () => true,
    sidebarHovering: () => false,
    clearHoverProjectSoon() {},
    // With an empty list a pointer press finds no neighbors, so only focus can prefetch them in
    // these tests.
    navList: () => [],
    // Records just the title and drops the priority, which lets a test compare the calls with
    // plain strings.
    prefetchSession: ({ title }) => void calls.prefetch(title),
    archiveSession: calls.archive,
    setScrollContainerRef() {},
    currentDirectory: () => undefined,
    editor: createInlineEditorController(),
    // Ignores the directory: the one name stands for every workspace.
    workspaceLabel: () => state.name,
    renameWorkspace: (_directory, name) => update((draft) => (draft.name = name)),
    isBusy: () => state.busy,
    isExpanded: (directory) => state.open.includes(directory),
    setExpanded: (directory, open) => update((draft) => (draft.open = open ? [...draft.open, directory] : [])),
    showResetWorkspaceDialog: calls.reset,
    showDeleteWorkspaceDialog() {}
  }
  // `useLocation` works only below the router, which the wrapper provides, so the location is
  // taken while this component runs. `address` is unset until the mount.
  function View() {
    address = useLocation()
    return view(project, ctx)
  }
  await mount(() => <View />, { wrapper: pageOn(server, href) })
  return { ...calls, state, update, address: () => address.pathname }
}

test("a workspace is renamed and reset from its menu, which offers neither for the project's own folder", async () => {
  const server = await startServer()
  const { state, update, reset, address } = await openSidebar(server, (project, ctx) =>
    [server.directory, sandbox].map((directory) => (
      <SortableWorkspace directory={directory} project={project} sortNow={Date.now} ctx={ctx} />
    ))
  )
  // The menu button is picked by position: 0 is the project's own folder and 1 the sandbox, as in
  // the array rendered above. The hover comes first, on the group whose name contains the given
  // type.
  const openMenu = async (type: "本地" | "工作区") => {
    await page.getByRole("button", { name: type, exact: false }).hover()
    await page
      .getByRole("button", { name: "更多选项" })
      .nth(type === "本地" ? 0 : 1)
      .click()
  }
  const start = page.getByRole("link", { name: "新对话" }).first()
  const item = (name: string) => page.getByRole("menuitem", { name })

  await expect.element(start).toBeVisible()
  await openMenu("工作区")
  await item("重命名").click()
  await expect.element(page.getByRole("textbox")).toHaveFocus()
  // The space before Enter is typed on purpose: the saved name must come without it.
  await userEvent.keyboard("送审稿 {Enter}")
  await expect.element(page.getByRole("textbox")).not.toBeInTheDocument()
  expect(state.name).toBe("送审稿")

  await openMenu("工作区")
  await item("重置").click()
  // The dialog gets the project's root first and then the workspace to reset.
  await expect.poll(() => reset.mock.calls).toEqual([[server.directory, sandbox]])
  // A busy workspace can't be reset, but it can still be renamed.
  update((draft) => (draft.busy = true))
  await openMenu("工作区")
  await expect.element(item("重置")).toHaveAttribute("aria-disabled", "true")
  await expect.element(item("重命名")).not.toHaveAttribute("aria-disabled", "true")
  // Closes the menu, so that the next search for an item finds only the one in the menu opened
  // after it.
  await userEvent.keyboard("{Escape}")
  await openMenu("本地")
  for (const name of ["重命名", "重置", "删除"])
    await expect.element(item(name)).toHaveAttribute("aria-disabled", "true")
  await userEvent.keyboard("{Escape}")

  // The first such link belongs to the project's own folder, so it leads to the root directory and
  // not to the sandbox.
  await start.click()
  await expect.poll(address).toBe(legacyNewSessionHref(server.directory))
})

test("a project's tile and a session's row show pending requests and unseen errors", async () => {
  const server = await startServer({ config: { permission: { bash: "ask" } } })
  const id = await createSession(server, { title: "引言" })
  await openSidebar(server, (project, ctx) => [
    <ProjectIcon project={project} notify />,
    <LocalWorkspace project={project} sortNow={Date.now} ctx={ctx} />
  ])
  // Null if the tile has no such attribute, which means no news.
  const news = () => document.querySelector('[data-component="project-tile"]')?.getAttribute("data-news")
  await expect.element(page.getByRole("link", { name: "引言" })).toBeVisible()
  expect(news()).toBeNull()

  const call = { call: "bash", with: { command: "ls", description: "列出" } }
  // Three answers, used in order: a shell command that needs permission, a reply held back until
  // the gate "end" opens, and a failure with status 400. The first two serve the first prompt, and
  // the third serves the second.
  await server.model.say(call, [{ gate: "end" }, "好"], { status: 400 })
  // Not awaited yet, as the turn can't end before the permission is granted and the gate is opened
  // below. Awaiting it here would block the test.
  const turn = prompt(server, id)
  await expect.element(status("等你处理")).toBeVisible()
  expect(news()).toBe("permission")
  const [request] = (await server.client.permission.list()).data
  await server.client.permission.reply({ requestID: request!.id, reply: "once" })
  // The held reply keeps the session working long enough to be seen. The request is answered by
  // now, so the tile has no news.
  await expect.element(status("助手正在工作")).toBeVisible()
  expect(news()).toBeNull()
  await server.model.open("end")
  await turn
  // The session itself was never opened, so its finished reply counts as unseen.
  await expect.element(status("未读")).toBeVisible()
  await prompt(server, id)
  await expect.element(status("因错误而停止")).toBeVisible()
  expect(news()).toBe("error")
})

test("each step shows more sessions, focusing one prefetches its neighbors, and a double click archives only one", async () => {
  const server = await startServer()
  // Seven more than the 50 rows of the first step, so one more step shows all and removes the
  // button.
  const count = 57
  for (let index = 1; index <= count; index++) await createSession(server, { title: `第 ${index} 节` })
  const { prefetch, archive } = await openSidebar(server, (project, ctx) => (
    <LocalWorkspace project={project} sortNow={Date.now} ctx={ctx} />
  ))
  await expect.poll(() => titles().length).toBe(50)
  await page.getByRole("button", { name: "加载更多" }).click()
  await expect.poll(() => titles().length).toBe(count)
  await expect.element(page.getByRole("button", { name: "加载更多" })).not.toBeInTheDocument()
  page.getByRole("link", { name: "第 50 节" }).element().focus()
  // The session itself comes first, then the next row, then the previous one. The newest session
  // is on top, so the row after 50 is 49.
  expect(prefetch.mock.calls).toEqual([["第 50 节"], ["第 49 节"], ["第 51 节"]])
  await page.getByRole("link", { name: "第 57 节" }).hover()
  // The second click of the pair has a `detail` of 2, which the archive button ignores.
  await page.getByRole("button", { name: "归档" }).first().dblClick()
  expect(archive).toHaveBeenCalledOnce()
})

test("a session's row is followed by its sub-agent's session if that is open", async () => {
  const server = await startServer()
  const root = await createSession(server, { title: "引言" })
  const child = await createSession(server, { title: "查文献", parentID: root })
  await createSession(server, { title: "核对公式", parentID: root })
  // This one has no title, so its row shows the fallback "新对话". It was created last and therefore
  // comes first in the list below.
  await createSession(server)
  const view = (project: LocalProject, ctx: WorkspaceSidebarContext) => (
    <LocalWorkspace project={project} sortNow={Date.now} ctx={ctx} />
  )
  // Opens the page at the child's address. Only the child that leads there gets a row; its sibling
  // "核对公式" stays hidden.
  await openSidebar(server, view, legacySessionHref(server.directory, child))
  await expect.poll(titles).toEqual(["新对话", "引言", "查文献"])
  await expect.element(page.getByRole("link", { name: "查文献" })).toHaveAttribute("aria-current", "page")
})
