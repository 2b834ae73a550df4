/*
 * Mounts the controller with a fake bridge, or with none, and checks what reaches its state. The
 * cases cover signing in and out, closing tabs one after another, and the stored widths. Widths
 * travel between controllers through local storage, so those cases depend on writing it before the
 * next controller is created.
 */
import { expect, test, vi } from "vitest"
import { mountValue } from "#renderer/test/platform.tsx"
import { ACCOUNT, infoOf, mountShell, ok } from "#renderer/test/shell.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import { createShellController } from "#renderer/workbench/shell/shell-controller.ts"
import { preferencesKey } from "#renderer/workbench/shell/state/layout.ts"

test("signing in succeeds after a failed start and a failed attempt, and a failed sign-out keeps the account", async () => {
  // Only the first request fails. The later one supplies the environment after the sign-in.
  const info = vi.fn(async () => infoOf(ACCOUNT)).mockRejectedValueOnce(new Error("offline"))
  const login = vi
    .fn<ShellBridge["login"]>(async () => ({ ...ok(ACCOUNT), reload: false }))
    .mockResolvedValueOnce({ ok: false, code: "network" })
  const { shell, stages, report } = await mountShell({ info, login, logout: () => Promise.reject(new Error("locked")) })
  await expect.poll(() => ({ ...shell.state })).toMatchObject({ ready: true, login: true, error: true })

  // Without an account, opening a panel itself starts the sign-in. The explicit `startLogin` below
  // finds `busy` set and returns, which is why only one call is counted.
  shell.openPanel("files")
  await shell.startLogin()
  await expect.poll(() => shell.state.busy).toBe(false)
  expect([login.mock.calls.length, stages]).toEqual([1, ["welcome", "login", "welcome"]])
  expect(shell.state).toMatchObject({ panel: null, login: true, error: true })

  await shell.startLogin()
  expect(shell.state).toMatchObject({ account: ACCOUNT, environment: "production", login: false, error: false })
  shell.openPanel("files")
  // The rejected sign-out leaves no answer, so the account and the panel stay and only `error` is
  // set.
  await shell.logout()
  expect(shell.state).toMatchObject({ account: ACCOUNT, panel: "files", busy: false, error: true })
  report(null)
  expect([shell.state.account, shell.state.panel, shell.state.login, stages.at(-1)]).toEqual([
    null,
    null,
    true,
    "welcome"
  ])
})

test("the sign-in screen stays until the page reloads for the new account", async () => {
  const { shell, stages } = await mountShell({
    info: async () => infoOf(null),
    login: async () => ({ ...ok(ACCOUNT), reload: true })
  })
  await expect.poll(() => shell.state.ready).toBe(true)
  await shell.startLogin()
  // With `reload` set, `startLogin` returns before it shows the account, so `login` and `busy`
  // stay true and no "workbench" stage is reported.
  expect([shell.state.login, shell.state.busy, stages]).toEqual([true, true, ["welcome", "login"]])
})

test("a slow first answer doesn't restore an account that was signed out in the meantime", async () => {
  const info = Promise.withResolvers<ReturnType<typeof infoOf>>()
  const { shell, report } = await mountShell({ info: () => info.promise })
  // The event arrives before the answer and makes it stale. Its account is ignored, but its
  // environment is still used.
  report(null)
  info.resolve(infoOf(ACCOUNT))
  await expect.poll(() => shell.state.ready).toBe(true)
  expect(shell.state).toMatchObject({ account: null, login: true, environment: "production" })
})

test("closing a tab shows the last panel, then the last document, then only the conversation", async () => {
  const { shell, show } = await mountShell()
  await show("a")
  const tab = shell.workspace.open({ module: "latex", targetID: "p" })
  shell.openPanel("files")
  shell.openBrowser()
  shell.select("latex")
  expect([shell.state.panel, shell.state.documentFilter]).toEqual(["documents", "latex"])

  // The browser is in the background, so closing it keeps "documents". Closing that shows "files",
  // and closing "files" leaves no utility tab, so the LaTeX document appears.
  const after = (["browser", "documents", "files"] as const).map((panel) => {
    shell.closeUtility(panel)
    return shell.state.panel
  })
  await shell.workspace.close(tab)
  expect([...after, shell.state.panel]).toEqual(["documents", "files", "latex", null])
})

test("the dock has a width for each panel, which survives a restart", async () => {
  const { shell, unmount } = await mountShell()
  shell.openPanel("files")
  shell.resizeDock(900, 1200)
  shell.openBrowser()
  // The browser has no stored width yet and gets the default, not the 720 of the files panel.
  expect(shell.state.dock).toBe(360)
  unmount()

  const { value: next } = await mountValue(() => createShellController(undefined))
  // A panel would be visible for a moment before the first conversation appears.
  expect(next.state.panel).toBe(null)
  next.openPanel("files")
  expect(next.state).toMatchObject({ dock: 720, ready: true, login: false })
})

// The rows cover the old "artifacts" key, a single number for all panels, and unusable values.
// Zero, negative numbers and text fall back to 360 for the dock and 420 for knowledge.
test.each([
  [{ dock: { artifacts: 500 }, knowledge: 380 }, [500, 380]],
  [{ dock: 410, knowledge: -1 }, [410, 420]],
  [{ dock: { files: 0 }, knowledge: "wide" }, [360, 420]],
  [[], [360, 420]]
])("the stored preferences %j result in the widths %j", async (stored, expected) => {
  // The preferences have to be stored before the controller is created, or it would start without
  // them.
  localStorage.setItem(preferencesKey, JSON.stringify(stored))
  const { value: shell } = await mountValue(() => createShellController(undefined))
  shell.openPanel("files")
  expect([shell.state.dock, shell.state.knowledgeWidth]).toEqual(expected)
  localStorage.clear()
})
