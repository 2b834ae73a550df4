// Tests the panel with real shells, behind a proxy whose connections can be cut.

import { Show } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { toasts } from "#renderer/kit/toast/toast.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { flushPersisted } from "#renderer/platform/storage/persisted.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { clearWorkspaceTerminals } from "#renderer/terminal/list/record.ts"
import TerminalPanel from "#renderer/terminal/panel/terminal-panel.tsx"
import { TerminalProvider, useTerminal } from "#renderer/terminal/terminal.ts"
import { useContrastTheme } from "#renderer/test/contrast-theme.ts"
import { createDisk, createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { mouse } from "#renderer/test/pointer.ts"
import { startServer, type TestServer } from "#renderer/test/server.ts"
import { pageOn } from "#renderer/test/state.tsx"
import "#renderer/style.css"

const startShells = () => startServer({ password: "密码", config: { shell: "/bin/sh" } })
const tabs = () =>
  page
    .getByRole("tab")
    .elements()
    .map((tab) => tab.textContent)
/**
 * Reads the rows that xterm keeps in the DOM, which are those in view and not the scrollback.
 * Trimming lets a row be compared as a whole.
 */
const lines = () => [...document.querySelectorAll(".xterm-rows > div")].map((row) => row.textContent.trim())
const status = () => document.querySelector<HTMLElement>('[data-component="terminal-view"]')?.dataset["status"]
/**
 * On an array, toContain needs an equal element, so a whole row must match. Commands compute part
 * of their output for this reason: the typed echo 一$((1)) never equals the row 一1, so only the
 * shell's answer passes.
 */
const shows = (line: string) => expect.poll(lines).toContain(line)
const onServer = async (server: TestServer) => (await server.client.pty.list()).data

/**
 * Waits for the connection, the prompt and the focus, in this order, since the paste goes to
 * whatever element has the focus.
 */
async function run(command: string) {
  await expect.poll(status).toBe("open")
  await expect.poll(() => lines().join("")).not.toBe("")
  await expect.element(page.getByLabelText("终端输入")).toHaveFocus()
  // The command is pasted because userEvent.keyboard would read its braces and square brackets as
  // key names.
  const clipboardData = new DataTransfer()
  clipboardData.setData("text/plain", command)
  document.activeElement?.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }))
  await userEvent.keyboard("{Enter}")
}

/**
 * Windows that are given the same disk share their stored list, as tabs of one browser would.
 * Without one, each window starts empty and knows of the others only through the server.
 */
async function openWindow(server: TestServer, disk = createDisk()) {
  await page.viewport(900, 700)
  const use = () => ({ list: useTerminal(), command: useCommand(), panel: useSessionLayout().view().terminal })
  let contexts!: ReturnType<typeof use>
  function Workspace() {
    contexts = use()
    return (
      <div style={{ display: "flex", height: "680px" }}>
        <Show when={contexts.panel.opened()}>
          <TerminalPanel />
        </Show>
      </div>
    )
  }
  const view = () => (
    <TerminalProvider>
      <Workspace />
    </TerminalProvider>
  )
  const { platform, unmount } = await mount(view, { wrapper: pageOn(server), platform: createTestPlatform({}, disk) })
  const list = contexts.list()
  await list.ready.promise
  // Pending writes are flushed before unmounting, so that the next window on this disk finds the
  // final list.
  const close = () => flushPersisted(platform).then(unmount)
  return { ...contexts, list, disk, platform, close, ids: () => list.all().map(({ id }) => id) }
}

test("tabs are numbered, renamed and closed, and are restored after a reload with nothing typed into them", async () => {
  const server = await startShells()
  const first = await openWindow(server)
  await userEvent.keyboard("{Control>}`{/Control}")
  await run("echo 一$((1))")
  await shows("一1")
  await page.getByRole("button", { name: "新建终端" }).click()
  await expect.poll(tabs).toEqual(["终端 1", "终端 2"])
  await page.getByRole("tab", { name: "终端 1" }).click()
  await shows("一1")
  await page.getByRole("button", { name: "关闭终端 终端 1" }).click()
  // Closing the first tab has freed number 1, so the new terminal takes it again, but its tab goes
  // to the end.
  first.command.trigger("terminal.new")
  await expect.poll(tabs).toEqual(["终端 2", "终端 1"])

  await page.getByRole("tab", { name: "终端 2" }).dblClick()
  const name = page.getByLabelText("终端名称")
  await name.fill(" 回归 ")
  // Enter during composition belongs to the input method, so it must not finish the renaming. The
  // field keeps the focus until the real Enter.
  name.element().dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", isComposing: true, bubbles: true }))
  await expect.element(name).toHaveFocus()
  await userEvent.keyboard("{Enter}")
  // The server holds the default title in English, while the tab shows it translated.
  await expect.poll(async () => (await onServer(server)).map(({ title }) => title)).toEqual(["回归", "Terminal 1"])

  // The two sequences ask the terminal for its attributes and its cursor position. Its answers
  // arrive as input without a line end, so read goes on waiting until Enter is pressed.
  await run(String.raw`printf '\033[c\033[6n'; read answers; echo 问$((2))`)
  await expect.poll(() => lines().join()).toContain("1;2c")
  await userEvent.keyboard("{Enter}")
  await shows("问2")
  const ids = first.ids()
  await first.close()
  expect([...first.disk.items.values()].join()).not.toContain("buffer")

  const second = await openWindow(server, first.disk)
  await shows("问2")
  expect([second.ids(), second.list.active(), tabs()]).toEqual([ids, ids[0], ["回归", "终端 1"]])
  second.list.requestFocus()
  // If restoring the output had answered the old queries again, those characters would stand
  // before this command and spoil it.
  await run("echo 答$((6*7))")
  await shows("答42")
})

test("an interruption loses and repeats nothing, and only a restart of the server replaces the shell", async () => {
  const server = await startShells()
  const { command, list, ids } = await openWindow(server)
  command.trigger("terminal.toggle")
  // Thirty lines at 0.05 s each take about 1.5 s, so both cuts fall into running output. The emoji
  // takes several bytes, which would expose a resume position counted in the wrong unit.
  await run(String.raw`clear; for i in $(seq 30); do printf '😀%s\n' $i; sleep .05; done`)
  const [id] = ids()
  for (const line of ["😀2", "😀12"]) {
    await shows(line)
    await server.relay.cut()
    await expect.poll(status).toBe("waiting")
    // This request fails during the cut, and rename then puts the old title back. The tab is
    // therefore still called 终端 1 below.
    await list.rename(id!, "断线时")
    await server.relay.mend()
    await expect.poll(status).toBe("open")
  }
  await shows("😀30")
  expect(lines().filter((line) => /^😀\d/u.test(line))).toEqual(Array.from({ length: 30 }, (_, at) => `😀${at + 1}`))
  expect([ids(), tabs()]).toEqual([[id], ["终端 1"]])

  command.trigger("terminal.toggle")
  // The panel is closed during the crash, so the reopened view must find out that its terminal is
  // gone. The replacement has a new id but keeps the title and number.
  await server.crash()
  command.trigger("terminal.toggle")
  await expect.poll(ids).not.toEqual([id])
  await run("echo 新$((1))")
  await shows("新1")
  expect(tabs()).toEqual(["终端 1"])
  // The browser would log refused requests in its console, so there must be none.
  const requests = await server.relay.requests()
  // The socket's URL gets auth_token only when there is no ticket, so a match would mean that none
  // was obtained.
  expect(requests.filter(({ url, status }) => url.includes("auth_token") || status === 404)).toEqual([])
})

test("Ctrl+Tab in a terminal reaches the shortcuts of the window", async () => {
  await openWindow(await startShells())
  await userEvent.keyboard("{Control>}`{/Control}")
  await expect.element(page.getByLabelText("终端输入")).toHaveFocus()
  // Returns the values instead of the event, which records defaultPrevented as it was when the key
  // reached the document.
  const heard = vi.fn(({ key, defaultPrevented }: KeyboardEvent) => [key, defaultPrevented])
  document.addEventListener("keydown", heard)
  onTestFinished(() => document.removeEventListener("keydown", heard))
  await userEvent.keyboard("{Control>}{Tab}{/Control}")
  expect(heard).toHaveLastReturnedWith(["Tab", false])
})

test("a contrast theme shows the cursor and the selected text", async () => {
  await useContrastTheme()
  const { command } = await openWindow(await startShells())
  command.trigger("terminal.new")
  await run("echo 引言")
  await shows("引言")
  // A missing element falls back to the body. In the last check the two colours are then equal, so
  // polling goes on until the selection is drawn.
  const styleOf = (selector: string) => getComputedStyle(document.querySelector(selector) ?? document.body)
  await expect.poll(() => styleOf(".xterm-cursor").outlineStyle).toBe("solid")
  await mouse.move(document.querySelector(".xterm-screen")!)
  await mouse.down()
  await mouse.moveBy(0, -600)
  await mouse.up()
  await expect.poll(() => styleOf(".xterm-decoration-top").color).not.toBe(styleOf("body").color)
})

test("two windows replace a missing shell only once", async () => {
  const server = await startShells()
  const first = await openWindow(server)
  first.command.trigger("terminal.toggle")
  await expect.poll(status).toBe("open")
  const [id] = first.ids()
  await first.close()
  await server.crash()
  const windows = [await openWindow(server, first.disk), await openWindow(server, first.disk)]
  await expect.poll(() => windows.some(({ ids }) => ids()[0] === id)).toBe(false)
  // Each window may start a shell, but the one that finds the entry already replaced removes its
  // own again.
  await expect.poll(async () => (await onServer(server)).length).toBe(1)
  await expect.poll(() => new Set(windows.flatMap(({ ids }) => ids())).size).toBe(1)
})

test("terminals of two windows get different numbers", async () => {
  const server = await startShells()
  const one = await openWindow(server)
  const other = await openWindow(server)
  await one.list.new()
  // The two disks are separate, so only the titles listed by the server can tell this window that
  // number 1 is taken.
  await other.list.new()
  expect((await onServer(server)).map(({ title }) => title).toSorted()).toEqual(["Terminal 1", "Terminal 2"])
})

test("an ended shell is removed from the tabs and the server, even if no page saw it end", async () => {
  const server = await startShells()
  const first = await openWindow(server)
  first.command.trigger("terminal.new")
  await run("exit")
  // The count of tabs falls from 1 to 0, which closes the panel instead of starting another shell.
  await expect.poll(first.panel.opened).toBe(false)
  await expect.poll(() => onServer(server)).toEqual([])

  await flushPersisted(first.platform)

  // The second window stores a terminal that the first one doesn't know.
  const other = await openWindow(server, first.disk)
  await other.list.new()
  await other.close()
  // Storing this terminal must not overwrite the other window's entry, which is the one expected
  // to remain at the end.
  await first.list.new()
  first.command.trigger("terminal.toggle")
  // The pause leaves time to close the window before the shell exits, so no page receives the
  // event. The next window has to find the ended shell in the server's list.
  await run("echo 等$((1)); sleep 1; exit")
  await shows("等1")
  await first.close()
  await expect.poll(async () => (await onServer(server)).some(({ status }) => status === "exited")).toBe(true)

  const later = await openWindow(server, first.disk)
  await expect.poll(later.ids).toEqual(other.ids())
  await expect.poll(() => onServer(server)).toHaveLength(1)
  clearWorkspaceTerminals(server.directory, [], later.platform)
  expect(later.ids()).toEqual([])
})

test("a terminal that can't start shows the reason, and one that is closed during an interruption ends afterwards", async () => {
  const server = await startShells()
  const { command, list, ids } = await openWindow(server)
  await server.relay.cut()
  command.trigger("terminal.toggle")
  await expect.element(page.getByText("无法打开终端。无法连接到服务器")).toBeVisible()
  await server.relay.mend()
  await page.getByRole("button", { name: "重试" }).click()
  await expect.poll(status).toBe("open")

  // Both calls overlap, so each must reserve its number before its shell exists. Which one
  // finishes first is open, hence the sorting.
  await Promise.all([list.new(), list.new()])
  expect(tabs().toSorted()).toEqual(["终端 1", "终端 2", "终端 3"])
  await server.relay.cut()
  await list.close(ids()[0]!)
  // Other tabs are still listed, so this failure appears as a toast and not in the panel.
  await list.new()
  expect(toasts()[0]?.options().description).toContain("无法打开终端")
  await server.relay.mend()
  // Three shells were started and the last attempt created none. Two remain once the removal that
  // failed during the cut has been repeated.
  await expect.poll(() => onServer(server)).toHaveLength(2)
})
