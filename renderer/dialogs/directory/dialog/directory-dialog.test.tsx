/*
 * Runs the picker in a browser, mostly as a whole dialog on a test server with a small tree of
 * files. `open` prepares that dialog and returns the spy that receives the answer. The last two
 * tests skip the dialog and give `createFolders` a listing function of their own through `browse`,
 * which lets them hold back answers or return a huge folder.
 */
import { createRoot } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { DirectoryPickerInput } from "#renderer/dialogs/directory/dialog/directory-controller.ts"
import { DialogBrowseDirectories } from "#renderer/dialogs/directory/dialog/directory-dialog.tsx"
import { createFolders } from "#renderer/dialogs/directory/dialog/folders.ts"
import { FolderTree } from "#renderer/dialogs/directory/dialog/tree.tsx"
import { pickerMode } from "#renderer/dialogs/directory/mode.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { openDialog } from "#renderer/test/dialog.tsx"
import { mount } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"

/**
 * Resolves after the start folder is listed, so a test can type or click at once. `input` is
 * spread last and overrides the defaults.
 */
async function open(input: Partial<DirectoryPickerInput>) {
  // The space at the end of "附录 " is intended: one test is about it.
  const server = await startServer({
    files: { "论文/第一章/引言.tex": "", "论文/第二章/方法.tex": "", "论文/附录 /表.tex": "" }
  })
  const onSelect = vi.fn()
  await openDialog(server, () => (
    <DialogBrowseDirectories server={server.connection} start={server.directory} onSelect={onSelect} {...input} />
  ))
  await expect.element(entry("论文")).toBeVisible()
  return { directory: server.directory, onSelect }
}

/**
 * Finds a row by part of its name. The sticky copies of parent folders are `aria-hidden`, so a
 * query by role passes over them.
 */
const entry = (name: string) => page.getByRole("treeitem", { name })
const path = () => page.getByRole("combobox")
/**
 * Matches the labels of both modes, as "选择文件夹" begins with "选择文件".
 */
const confirm = () => page.getByRole("button", { name: /^选择文件/ })

test("Enter after Tab goes to the completed folder, and a path that doesn't exist can't be chosen", async () => {
  const { directory, onSelect } = await open({ multiple: true })
  await path().fill(`${directory}/没有`)
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByRole("alert")).toBeVisible()
  // After Enter the missing folder is the root itself, so it no longer counts as typed, and its
  // failed listing gives no result.
  await expect.element(confirm()).toBeDisabled()
  await path().fill(`${directory}/论文/第二章`)
  // Another typed folder enables the button at once, before it has been listed.
  await expect.element(confirm()).toBeEnabled()

  await path().fill(`${directory}/论`)
  await expect.element(page.getByRole("option")).toBeVisible()
  await userEvent.keyboard("{Tab}")
  // Tab has written "论文/" and started a search inside it. Waiting for its suggestions shows that
  // Enter, with none highlighted, still takes the typed folder and not the first of them.
  await expect.element(page.getByRole("option", { name: /第一章/ })).toBeVisible()
  await userEvent.keyboard("{Enter}")
  await confirm().click()
  // One call with one argument, a list of one path. The slash added by Tab is gone.
  expect(onSelect.mock.calls).toEqual([[[`${directory}/论文`]]])
})

test("the button chooses the typed folder even without Enter", async () => {
  const { directory, onSelect } = await open({})
  await path().fill(`${directory}/论文/第二章`)
  await confirm().click()
  // Polled because the click first lists the typed folder and calls `onSelect` after that.
  await expect.poll(() => onSelect.mock.calls).toEqual([[`${directory}/论文/第二章`]])
})

test("a folder whose name ends with a space can be chosen", async () => {
  const { directory, onSelect } = await open({})
  await entry("论文").click()
  await entry("附录").dblClick()
  // The space has to survive in the field. Text equal to the displayed root stands for the root
  // itself and isn't cleaned, so confirming keeps the space as well.
  await expect.element(path()).toHaveValue(`${directory}/论文/附录 `)
  await confirm().click()
  await expect.poll(() => onSelect.mock.calls).toEqual([[`${directory}/论文/附录 `]])
})

test("a picker of files stays within its base and returns a relative path", async () => {
  const { onSelect } = await open({ mode: "file" })
  // "/" lies outside the base, so Enter is refused and the tree below still shows "论文".
  await path().fill("/")
  await userEvent.keyboard("{Enter}")
  await entry("论文").click()
  // A selected folder is no answer in a file picker.
  await expect.element(confirm()).toBeDisabled()
  await entry("第二章").click()
  await entry("方法.tex").click()
  await confirm().click()
  expect(onSelect.mock.calls).toEqual([["论文/第二章/方法.tex"]])
})

test("the dialog says at once that a server is unreachable", async () => {
  const away = { type: "http", http: { url: "http://lab.test" } } as const
  function Picker() {
    useServer().store(away)
    return <DialogBrowseDirectories server={away} onSelect={() => {}} />
  }
  await openDialog(await startServer(), () => <Picker />, {
    async fetch(input, init) {
      // Fails just the requests to this server, with the error type `fetch` uses for a network
      // failure. Others go through.
      if (new Request(input, init).url.startsWith(away.http.url)) throw new TypeError("Failed to fetch")
      return fetch(input, init)
    }
  })
  await expect.element(page.getByRole("alert")).toHaveTextContent("无法连接到服务器")
})

/**
 * Builds the folders on a bare listing function. Its paths are all reported as directories.
 */
function browse(list: (directory: string | undefined, signal?: AbortSignal) => Promise<string[]>) {
  const file: ServerApi["file"] = {
    find: async () => ({ data: [] }),
    list: async (input, options) => ({
      data: (await list(input?.location?.directory, options?.signal)).map((path) => ({ path, type: "directory" }))
    })
  }
  // The root owns the memo and the cleanup in `createFolders`. Disposing of it after the test
  // aborts open requests.
  return createRoot((dispose) => {
    onTestFinished(dispose)
    return createFolders(() => ({ file }), pickerMode("directory"))
  })
}

test("a folder is listed while earlier requests never finish: they are aborted, and a late answer is dropped", async () => {
  const slow = Promise.withResolvers<string[]>()
  const asked = new Map<string | undefined, AbortSignal | undefined>()
  const folders = browse(async (directory, signal) => {
    asked.set(directory, signal)
    // The dot keeps ".新的" from being listed ahead of time, which would add another request to
    // `asked`.
    return directory === "/新" ? [".新的"] : slow.promise
  })
  const navigations = []
  // Three requests that never finish would fill a queue shared between navigations, as it runs
  // three at a time. Each has to have started before the next navigation aborts it.
  for (const path of ["/1", "/2", "/3"]) {
    navigations.push(folders.navigate(path))
    await expect.poll(() => asked.has(path)).toBe(true)
  }
  // Replaced without a wait, so it is aborted before its request starts and is missing from the
  // list below.
  navigations.push(folders.navigate("/4"))
  await folders.navigate("/新")
  expect([...asked].map(([path, signal]) => [path, signal?.aborted])).toEqual([
    ["/1", true],
    ["/2", true],
    ["/3", true],
    ["/新", false]
  ])
  // Answers the aborted requests late. Their navigations still finish, but "旧的" must not reach the
  // rows.
  slow.resolve(["旧的"])
  await Promise.all(navigations)
  expect(folders.rows()).toEqual([".新的/"])
})

test("of 50,000 entries only the visible ones are rendered, and the keys reach the last", async () => {
  const folders = browse(async (directory) =>
    directory === "/" ? Array.from({ length: 50_000 }, (_, index) => `样本${index}`) : []
  )
  await folders.navigate("/")
  // At 28 pixels a row, this height shows about 10 rows.
  await mount(() => (
    <div class="qv-directory-dialog" style={{ display: "grid", height: "280px" }}>
      <FolderTree folders={folders} label="根" onSelect={() => {}} onOpen={() => {}} />
    </div>
  ))
  await userEvent.type(page.getByRole("tree"), "{End}")
  await expect.element(entry("样本49999")).toBeInViewport()
  // The tree draws at most 32 rows at a time, so 50 leaves some room.
  expect(page.getByRole("treeitem").elements().length).toBeLessThan(50)
})
