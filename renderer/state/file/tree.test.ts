/*
 * Runs the folder tree against a map that plays the part of the disk. Three nested folders are
 * expanded, removed together and put back, while the test watches the visible entries and the
 * reported errors.
 */
import { createRoot } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import type { FileNode } from "#common/records/file.ts"
import { createFileTreeStore } from "#renderer/state/file/tree.ts"

test("deleting an expanded folder causes no error, it is expanded again if it returns, and .git is hidden", async () => {
  const folder = (path: string): FileNode => ({ name: path, path, absolute: path, type: "directory", ignored: false })
  const disk = new Map([
    ["", [folder(".git"), folder("章")]],
    ["章", [folder("章/节")]],
    ["章/节", [folder("章/节/图")]]
  ])
  async function list(directory: string) {
    const entries = disk.get(directory)
    // The root is listed first.
    if (directory) await Promise.resolve()
    if (!entries) throw new Error("No such folder")
    return entries
  }
  const onError = vi.fn()
  const tree = createRoot((dispose) => {
    onTestFinished(dispose)
    return createFileTreeStore({ list, normalizeDir: (path) => path, describe: String, onError })
  })
  const shown = () => ["", "章", "章/节"].flatMap((path) => tree.children(path).map(({ path }) => path))
  for (const directory of disk.keys()) {
    tree.expandDir(directory)
    // Joins the read that `expandDir` has just started, so each level is loaded before the next
    // one is expanded.
    await tree.listDir(directory)
  }

  const before = new Map(disk)
  disk.clear()
  disk.set("", [])
  // The repeated paths cover forced requests that meet a pending read of the same folder.
  await Promise.all(["章/节", "章/节", "", "章", "章"].map((path) => tree.listDir(path, { force: true })))
  expect([shown(), onError.mock.calls]).toEqual([[], []])

  for (const [path, entries] of before) disk.set(path, entries)
  await tree.listDir("", { force: true })
  // Only the root was requested. The folders below stayed marked as expanded, so each listing
  // starts the next one down, and the last entries arrive after `listDir` has resolved.
  await expect.poll(shown).toEqual(["章", "章/节", "章/节/图"])
})
