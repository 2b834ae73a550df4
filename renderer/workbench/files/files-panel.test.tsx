import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { ListedFile } from "#common/records/file.ts"
import type { Part } from "#common/records/message.ts"
import { createState } from "#renderer/kit/state.ts"
import type { FolderFiles } from "#renderer/platform/event/session.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { mount, mountValue } from "#renderer/test/platform.tsx"
import { answer, finishedToolPart, textPart } from "#renderer/test/records.ts"
import { sessionFileKey } from "#renderer/workbench/files/activity/activity.ts"
import { announceQuorvelSessionFiles, createSessionFileActivity } from "#renderer/workbench/files/activity/announce.tsx"
import type { FilesPanelProps } from "#renderer/workbench/files/files-controller.ts"
import { FilesPanel } from "#renderer/workbench/files/files-panel.tsx"
import type { FileFilter } from "#renderer/workbench/shell/modules.ts"

const file = (path: string, size = 1) => ({ path, name: path.split("/").at(-1) ?? "", size, modified: 0 })
const content = (text: string) => ({ type: "text", content: btoa(text), encoding: "base64" }) as const
const button = (name: string | RegExp) => page.getByRole("button", { name })

const wrote = (...paths: string[]) => ({
  key: "s",
  history: "complete" as const,
  since: 0,
  written: paths.map((path) => ({ path, time: 0 })),
  runs: []
})

async function open(listing: ListedFile[], given: Partial<FilesPanelProps> = {}) {
  const bridge = {
    files: vi.fn<FolderFiles["files"]>(async () => structuredClone(listing)),
    inspect: async () => ({ managed: false }),
    read: vi.fn<FolderFiles["read"]>(async () => content("a,b")),
    save: vi.fn<FolderFiles["save"]>(async () => true)
  }
  const base = { bridge, directory: "/论文", scope: "s", active: true, activity: wrote(), documents: [] }
  const [props, setProps] = createSignal({ ...base, onOpenDocument() {}, ...given })
  const [filter, setFilter] = createSignal<FileFilter>("generated")
  const [selected, select] = createSignal("")
  const { container } = await mount(() => (
    <div style={{ height: "600px" }}>
      <FilesPanel {...props()} filter={filter()} selected={selected()} onFilter={setFilter} onSelect={select} />
    </div>
  ))
  return {
    bridge,
    container,
    change: (patch: Partial<FilesPanelProps>) => setProps((known) => ({ ...known, ...patch })),
    paths: () => Array.from(container.querySelectorAll<HTMLElement>("[data-path]"), (row) => row.dataset["path"])
  }
}

test("the panel shows new files of the session, and the search finds files in collapsed folders", async () => {
  const inFolder = (name: string, count: number) => Array.from({ length: count }, (_, at) => file(`${name}/${at}.txt`))
  const listing = [file("旧稿.tex"), ...inFolder("constructor", 21), ...inFolder("少", 20)]
  const { bridge, change, paths } = await open(listing)
  await expect.element(page.getByText("“全部”中还有 42 项")).toBeVisible()
  listing.push(file("新稿.tex"))
  change({ activity: wrote("/论文/新稿.tex") })
  await expect.poll(paths).toEqual(["新稿.tex"])

  await button(/^全部/).click()
  expect(paths()).toHaveLength(22)
  await button("搜索").click()
  await userEvent.keyboard("20.TXT")
  expect(paths()).toEqual(["constructor/20.txt"])
  await userEvent.keyboard("x")
  await expect.element(page.getByText("没有匹配的文件")).toBeVisible()
  await userEvent.keyboard("{Escape}")
  expect(paths()).toHaveLength(22)
  await expect.element(button("搜索")).toHaveFocus()

  bridge.files.mockReturnValueOnce(new Promise(() => {}))
  change({ directory: "/别的论文" })
  // There is no count while the folder is loading.
  await expect.element(button(/^全部$/)).toBeVisible()
})

test("linked documents are shown without a bridge, and without a cloud under the name of their own page", async () => {
  const item = { module: "latex", id: "d", title: "绿地", generated: true as const }
  const onOpenDocument = vi.fn()
  await open([], { bridge: undefined, documents: [item], onOpenDocument })
  await expect.element(page.getByRole("region", { name: "我的文档" })).toBeVisible()
  await button("继续编辑 绿地").click()
  expect(onOpenDocument.mock.calls).toEqual([[item]])
})

test("errors are shown, files that are too large aren't loaded, and a late save isn't reported in another conversation", async () => {
  const listing = [file("a.csv"), file("大.pdf", 60_000_000)]
  const { bridge, change } = await open(listing, { activity: wrote("a.csv", "大.pdf") })
  const alert = page.getByRole("alert")
  await button(/大\.pdf/).click()
  await expect.element(alert.getByText(/文件太大/)).toBeVisible()
  expect(bridge.read).not.toHaveBeenCalled()
  await button("返回文件列表").click()
  await expect.element(button(/大\.pdf/)).toHaveFocus()

  bridge.files.mockRejectedValueOnce(new Error("EACCES"))
  await button("刷新").click()
  await expect.element(alert.getByText(/无法读取此文件夹/)).toBeVisible()
  bridge.read.mockRejectedValueOnce(new Error("ENOENT"))
  await button(/a\.csv/).click()
  await button("重试").click()
  await expect.element(page.getByRole("cell", { name: "b", exact: true })).toBeVisible()

  bridge.save.mockRejectedValueOnce(new Error("ENOSPC"))
  await button("另存为").click()
  await expect.element(alert.getByText(/无法保存副本/)).toBeVisible()
  const saved = Promise.withResolvers<boolean>()
  bridge.save.mockReturnValueOnce(saved.promise)
  await button("另存为").click()
  change({ scope: "other" })
  await expect.element(button("另存为").first()).toBeDisabled()
  saved.resolve(true)
  await expect.element(button("另存为").first()).toBeEnabled()
  expect(page.getByText("副本已保存。").query()).toBeNull()
})

test("two small thumbnails load at a time, and none while the panel is hidden", async () => {
  const listing = [file("大.png", 2 * 1024 * 1024), ...["a", "b", "c", "d"].map((name) => file(`${name}.svg`))]
  const { bridge, change, container } = await open(listing, {
    active: false,
    activity: wrote(...listing.map(({ path }) => path))
  })
  const reads: (() => void)[] = []
  const picture = content('<svg xmlns="http://www.w3.org/2000/svg"/>')
  bridge.read.mockImplementation(() => new Promise((resolve) => reads.push(() => resolve(picture))))
  expect(bridge.files).not.toHaveBeenCalled()
  change({ active: true })
  await expect.poll(() => reads.length).toBe(2)
  reads[0]?.()
  await expect.poll(() => container.querySelectorAll("img").length).toBe(1)
  change({ active: false })
  for (const finish of reads) finish()
  await new Promise(requestAnimationFrame)
  expect(container.querySelector("img")).toBeNull()
  expect(bridge.read.mock.calls.map(([, path]) => path.split(".")[1])).toEqual(["svg", "svg", "svg"])
})

test("activity is sent on request and after changes to files, and only for the session that is shown", async () => {
  const [store, update] = createState({ parts: [finishedToolPart("1", "m", "bash", "")] satisfies Part[] })
  const [shown, show] = createSignal("s")
  const [reverted, revert] = createSignal<string>()
  const heard = vi.fn()
  const messages = [answer("m", 0, "u")]
  await mountValue(() => {
    listenTo("quorvel:session-files", heard)
    announceQuorvelSessionFiles(() => ({ id: "s", owner: "o", serverURL: "u", directory: "/", worktree: "" }), {
      read: () => ({ messages, parts: { m: store.parts } }),
      history: () => "partial",
      revertedFrom: reverted
    })
  })
  const { value: activity } = await mountValue(() =>
    createSessionFileActivity(() => sessionFileKey("o", "u", "/", shown()))
  )
  expect(activity()).toMatchObject({ history: "partial", runs: [{}], written: [] })

  heard.mockClear()
  update((draft) => draft.parts.push(textPart("2", "m", "好")))
  expect(heard).not.toHaveBeenCalled()
  update((draft) => draft.parts.push(finishedToolPart("3", "m", "quorvel_export", { path: "a.pdf", bytes: 1 })))
  expect(activity()?.written).toMatchObject([{ path: "a.pdf" }])
  revert("m")
  expect(activity()).toMatchObject({ runs: [], written: [] })
  show("")
  expect(activity()).toBeUndefined()
})
