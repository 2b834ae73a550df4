import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { createState } from "#renderer/kit/state.ts"
import { useServerSync } from "#renderer/sync/mirror/context.tsx"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import { mount } from "#renderer/test/platform.tsx"
import { startServer, type TestServer } from "#renderer/test/server.ts"
import { createSession, pageOn, prompt } from "#renderer/test/state.tsx"
import { SidebarContent } from "./content.tsx"
import type { WorkspaceSidebarContext } from "./context.ts"
import { createInlineEditorController } from "./inline-editor.tsx"
import { ProjectDragOverlay } from "./project/overlay.tsx"
import { ProjectTile, type ProjectTileContext } from "./project/tile.tsx"
import { sortedRootSessions } from "./session/order.ts"
import { SortableList } from "./sorting/list.tsx"
import { SortableWorkspace } from "./workspace/group.tsx"
import { LocalWorkspace } from "./workspace/local.tsx"
import { WorkspaceDragOverlay } from "./workspace/overlay.tsx"
import "#renderer/style.css"

test("a workspace is renamed from its menu, and half a word is not its name", async () => {
  const server = await startServer()
  for (const title of ["引言", "方法", "结论"]) await createSession(server, { title })
  const { state } = await openSidebar(server, true)
  await page.getByRole("button", { name: "二", exact: false }).hover()
  await page.getByRole("button", { name: "更多选项" }).nth(1).click()
  await page.getByRole("menuitem", { name: "重命名" }).click()
  const field = page.getByRole("textbox")
  await expect.element(field).toHaveFocus()
  await field.fill(" 修改稿 ")
  field.element().dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", isComposing: true, bubbles: true }))
  expect(state.names).toEqual({})
  await userEvent.keyboard("{Enter}")
  await expect.element(field).not.toBeInTheDocument()
  expect(state.names).toEqual({ "/论文/二": "修改稿" })
})

test("tile and row tell what waits for the user, and what has failed out of sight", async () => {
  const server = await startServer({ config: { permission: { bash: "ask" } } })
  const id = await createSession(server, { title: "引言" })
  await openSidebar(server, false)
  const status = (name: string) => page.getByRole("img", { name })
  const news = () => document.querySelector('[data-component="project-tile"]')?.getAttribute("data-news")
  await expect.element(page.getByRole("link", { name: "引言" })).toBeVisible()
  expect(news()).toBeNull()

  const call = { call: "bash", with: { command: "ls", description: "列出" } }
  await server.model.say(call, [{ gate: "end" }, "好"], { status: 400 })
  const turn = prompt(server, id)
  await expect.element(status("等你处理")).toBeVisible()
  expect(news()).toBe("permission")
  const [request] = (await server.client.permission.list()).data
  await server.client.permission.reply({ requestID: request!.id, reply: "once" })
  await expect.element(status("助手正在工作")).toBeVisible()
  expect(news()).toBeNull()
  await server.model.open("end")
  await turn
  await expect.element(status("未读")).toBeVisible()
  await prompt(server, id)
  await expect.element(status("因错误而停止")).toBeVisible()
  expect(news()).toBe("error")
})

async function openSidebar(server: TestServer, hasWorkspaces: boolean) {
  const [state, update] = createState({
    opened: true,
    preview: "",
    expanded: {} as Record<string, boolean>,
    order: [server.directory, "/论文/二"],
    names: {} as Record<string, string>
  })
  const calls = {
    navigateToProject: vi.fn(),
    archiveSession: vi.fn(async () => {}),
    showReset: vi.fn(),
    showDelete: vi.fn()
  }
  const [dragged, setDragged] = createSignal<string>()

  function Sidebar() {
    const [sync, editor] = [useServerSync(), createInlineEditorController()]
    const project = (): LocalProject => ({
      worktree: server.directory,
      expanded: true,
      name: "论文",
      sandboxes: ["/论文/二"]
    })
    const sessions = () => sortedRootSessions(sync().child(server.directory)[0].session, Date.now())
    const lists = {
      sidebarExpanded: () => state.opened,
      clearHoverProjectSoon() {},
      navList: sessions,
      prefetchSession() {},
      archiveSession: calls.archiveSession,
      setScrollContainerRef() {}
    }
    const workspaces: WorkspaceSidebarContext = {
      ...lists,
      editor,
      sidebarHovering: () => false,
      currentDirectory: () => server.directory,
      workspaceLabel: (directory, branch) => state.names[directory] ?? branch ?? directory.split("/").at(-1)!,
      renameWorkspace: (directory, name) => update((draft) => (draft.names[directory] = name)),
      isBusy: () => false,
      isExpanded: (directory) => state.expanded[directory] ?? directory === server.directory,
      setExpanded: (directory, open) => update((draft) => (draft.expanded[directory] = open)),
      showResetWorkspaceDialog: calls.showReset,
      showDeleteWorkspaceDialog: calls.showDelete
    }
    const tiles: ProjectTileContext = {
      sessionProps: lists,
      sidebarOpened: () => state.opened,
      previewOpen: (root) => state.preview === root,
      onHoverOpenChanged: (root, open) => update((draft) => (draft.preview = open ? root : "")),
      openSidebar: () => update((draft) => (draft.opened = true)),
      navigateToProject: calls.navigateToProject,
      aim: { enter() {}, leave() {} }
    }
    return (
      <SidebarContent
        opened={() => state.opened}
        aimMove={() => {}}
        projects={() => [project(), { worktree: "/b", expanded: true, name: "Thesis", icon: { color: "blue" } }]}
        renderProject={(project) => (
          <ProjectTile
            project={project()}
            selected={() => project().worktree === server.directory}
            workspaceEnabled={() => hasWorkspaces}
            projectSessions={sessions}
            workspaces={() => state.order}
            workspaceSessions={() => sessions()}
            label={(directory) => directory}
            ctx={tiles}
          />
        )}
        renderProjectOverlay={() => <ProjectDragOverlay projects={() => [project()]} activeProject={dragged} />}
        handleDragStart={({ draggable }) => setDragged(draggable)}
        handleDragOver={() => {}}
        handleDragEnd={() => setDragged()}
        openProjectLabel="打开项目"
        openProjectKeybind={() => "Ctrl O"}
        onOpenProject={() => {}}
        settingsLabel={() => "设置"}
        settingsKeybind={() => "Ctrl ,"}
        onOpenSettings={() => {}}
        helpLabel={() => "帮助"}
        onOpenHelp={() => {}}
        renderPanel={() =>
          hasWorkspaces ? (
            <SortableList
              keys={state.order}
              onDragStart={({ draggable }) => setDragged(draggable)}
              onDragOver={() => {}}
              onDragEnd={() => setDragged()}
              renderOverlay={() => (
                <WorkspaceDragOverlay
                  sidebarProject={project}
                  activeWorkspace={dragged}
                  workspaceLabel={workspaces.workspaceLabel}
                />
              )}
            >
              {(directory) => (
                <SortableWorkspace directory={directory} project={project()} sortNow={Date.now} ctx={workspaces} />
              )}
            </SortableList>
          ) : (
            <LocalWorkspace project={project()} sortNow={Date.now} ctx={lists} />
          )
        }
      />
    )
  }
  await page.viewport(700, 500)
  const { container } = await mount(() => <Sidebar />, { wrapper: pageOn(server) })
  container.style.cssText = "height: 480px; width: 320px; background: var(--v2-background-bg-deep)"
  return { ...calls, state, update }
}
