import { batch, createSignal, onCleanup, untrack } from "solid-js"
import { sameJSON } from "#common/json.ts"
import type { FileNode } from "#common/records/file.ts"
import { createState } from "#renderer/kit/state.ts"
import { fileKey } from "#renderer/state/file/contents.ts"
import { coalesceReads } from "#renderer/state/file/reads.ts"

interface DirectoryState {
  expanded: boolean
  loaded?: boolean
  loading?: boolean
  error?: string | undefined
}

const NO_ENTRIES: readonly FileNode[] = []

/** The file tree of a project, loaded folder by folder. The root is "". */
export function createFileTreeStore(options: {
  normalizeDir: (path: string) => string
  list: (directory: string) => Promise<readonly FileNode[]>
  describe: (error: unknown) => string
  onError: (message: string) => void
}) {
  const [folders, update] = createState<Record<string, DirectoryState>>({ [fileKey("")]: { expanded: true } })
  // Not in the store, which would create a proxy for each of thousands of entries.
  const [listings, setListings] = createSignal(new Map<string, readonly FileNode[]>(), { equals: false })
  const request = coalesceReads(readEntries)
  /** Deleted folders, for which a request may still be running. */
  const deletedFolders = new Set<string>()
  let isAlive = true
  onCleanup(() => (isAlive = false))

  const dirState = (directory: string) => folders[fileKey(options.normalizeDir(directory))]
  /** Returns the entries in the server's order, and the same array until they change. */
  const children = (directory: string) => listings().get(options.normalizeDir(directory)) ?? NO_ENTRIES

  function listDir(directory: string, { force = false } = {}) {
    return untrack(() =>
      !force && dirState(directory)?.loaded ? Promise.resolve() : request(options.normalizeDir(directory), force)
    )
  }

  function expandDir(directory: string, { list = true } = {}) {
    changeFolder(options.normalizeDir(directory), { expanded: true })
    if (list) void listDir(directory)
  }

  const collapseDir = (directory: string) => changeFolder(options.normalizeDir(directory), { expanded: false })

  async function readEntries(directory: string) {
    if (!isAlive || deletedFolders.has(directory)) return
    changeFolder(directory, { loading: true, error: undefined })
    try {
      // Hides .git: its files mean nothing to the user, and changing one could damage the history.
      const entries = (await options.list(directory)).filter(({ name }) => name !== ".git")
      if (isAlive) batch(() => storeEntries(directory, entries))
    } catch (error) {
      if (!isAlive) return
      const message = options.describe(error)
      changeFolder(directory, { loading: false, error: message })
      // No error for a folder that was listed before. It may have been deleted, which the listing of its parent will
      // show.
      if (!dirState(directory)?.loaded && !deletedFolders.has(directory)) options.onError(message)
    }
  }

  function storeEntries(directory: string, entries: readonly FileNode[]) {
    const currentFolders = new Set(foldersOf(entries))
    for (const folder of currentFolders) deletedFolders.delete(folder)
    for (const folder of foldersOf(children(directory))) if (!currentFolders.has(folder)) forgetFolder(folder)
    // Keeps an equal list, because new rows would replace one that the user is just clicking.
    if (!sameJSON(listings().get(directory), entries)) setListings((known) => known.set(directory, entries))
    changeFolder(directory, { loaded: true, loading: false })
    for (const folder of currentFolders) if (dirState(folder)?.expanded) void listDir(folder)
  }

  /** Removes a deleted folder with its subfolders. They stay marked as expanded in case they return. */
  function forgetFolder(folder: string) {
    if (!dirState(folder)) return
    deletedFolders.add(folder)
    foldersOf(children(folder)).forEach(forgetFolder)
    listings().delete(folder)
    changeFolder(folder, { loaded: false })
  }

  const foldersOf = (entries: readonly FileNode[]) =>
    entries.filter(({ type }) => type === "directory").map(({ path }) => options.normalizeDir(path))

  function changeFolder(directory: string, changes: Partial<DirectoryState>) {
    update((draft) => Object.assign((draft[fileKey(directory)] ??= { expanded: false }), changes))
  }

  /** Also true while the first listing is running, which may miss a change. */
  const isListed = (directory: string) => Boolean(dirState(directory)?.loaded || dirState(directory)?.loading)

  function refreshAll() {
    for (const [key, { loaded }] of Object.entries(folders))
      if (loaded) void request(key.slice(fileKey("").length), true)
  }

  return { refreshAll, listDir, expandDir, collapseDir, dirState, children, isListed }
}
