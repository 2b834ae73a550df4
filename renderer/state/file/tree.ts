import { batch, createSignal, onCleanup, untrack } from "solid-js"
import type { FileNode } from "#common/file.ts"
import { sameJSON } from "#common/json.ts"
import { createState } from "#renderer/kit/state.ts"
import { slot } from "#renderer/state/file/contents.ts"
import { createReads } from "#renderer/state/file/reads.ts"

interface DirectoryState {
  expanded: boolean
  loaded?: boolean
  loading?: boolean
  error?: string | undefined
}

const NO_ENTRIES: readonly FileNode[] = []

/** The tree of one project directory, listed one folder at a time. The root is "". */
export function createFileTreeStore(options: {
  normalizeDir: (path: string) => string
  list: (directory: string) => Promise<readonly FileNode[]>
  describe: (error: unknown) => string
  onError: (message: string) => void
}) {
  const [folders, update] = createState<Record<string, DirectoryState>>({ [slot("")]: { expanded: true } })
  // Outside the store, which would wrap each of a folder's thousands of entries.
  const [listings, setListings] = createSignal(new Map<string, readonly FileNode[]>(), { equals: false })
  const request = createReads(list)
  /** The folder above no longer lists these. A request for one may still be waiting or under way. */
  const gone = new Set<string>()
  let alive = true
  onCleanup(() => (alive = false))

  const dirState = (directory: string) => folders[slot(options.normalizeDir(directory))]
  /** In the server's order. The same list until the folder is listed again. */
  const children = (directory: string) => listings().get(options.normalizeDir(directory)) ?? NO_ENTRIES

  function listDir(directory: string, { force = false } = {}) {
    return untrack(() =>
      !force && dirState(directory)?.loaded ? Promise.resolve() : request(options.normalizeDir(directory), force)
    )
  }

  function expandDir(directory: string, { list = true } = {}) {
    change(options.normalizeDir(directory), { expanded: true })
    if (list) void listDir(directory)
  }

  const collapseDir = (directory: string) => change(options.normalizeDir(directory), { expanded: false })

  async function list(directory: string) {
    if (!alive || gone.has(directory)) return
    change(directory, { loading: true, error: undefined })
    try {
      // A file of git's own says nothing about her work, and a change to one could cost her its history.
      const entries = (await options.list(directory)).filter(({ name }) => name !== ".git")
      if (alive) batch(() => store(directory, entries))
    } catch (error) {
      if (!alive) return
      const message = options.describe(error)
      change(directory, { loading: false, error: message })
      // One that was listed before may just have been deleted, as the folder above it will tell.
      if (!dirState(directory)?.loaded && !gone.has(directory)) options.onError(message)
    }
  }

  function store(directory: string, entries: readonly FileNode[]) {
    const present = new Set(foldersOf(entries))
    for (const folder of present) gone.delete(folder)
    for (const folder of foldersOf(children(directory))) if (!present.has(folder)) forget(folder)
    // New rows would take the place of one that is just being clicked.
    if (!sameJSON(listings().get(directory), entries)) setListings((known) => known.set(directory, entries))
    change(directory, { loaded: true, loading: false })
    for (const folder of present) if (dirState(folder)?.expanded) void listDir(folder)
  }

  /** A folder keeps whether it was expanded, but is listed anew if it comes back. */
  function forget(folder: string) {
    if (!dirState(folder)) return
    gone.add(folder)
    foldersOf(children(folder)).forEach(forget)
    listings().delete(folder)
    change(folder, { loaded: false })
  }

  const foldersOf = (entries: readonly FileNode[]) =>
    entries.filter(({ type }) => type === "directory").map(({ path }) => options.normalizeDir(path))

  function change(directory: string, changes: Partial<DirectoryState>) {
    update((draft) => Object.assign((draft[slot(directory)] ??= { expanded: false }), changes))
  }

  /** True while the first listing runs too, since that may miss a change that happens meanwhile. */
  const isListed = (directory: string) => Boolean(dirState(directory)?.loaded || dirState(directory)?.loading)

  function refreshAll() {
    for (const [key, { loaded }] of Object.entries(folders)) if (loaded) void request(key.slice(slot("").length), true)
  }

  return { refreshAll, listDir, expandDir, collapseDir, dirState, children, isListed }
}
