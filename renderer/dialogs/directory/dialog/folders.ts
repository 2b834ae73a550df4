// Holds the current folder and the listings below it. Each navigation cancels the requests of the one before.

import { batch, createMemo, createSignal, onCleanup } from "solid-js"
import { absoluteTreePath, type PickerPolicy } from "#renderer/dialogs/directory/mode.ts"
import { createPriorityTaskQueue, type TaskPriority } from "#renderer/dialogs/directory/queue.ts"
import { getFilename } from "#renderer/kit/path.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"

const MAX_RUNNING = 3
/** Folders that are listed ahead of time, each with its own request. Most are never opened in the tree. */
const PRELOADED_FOLDERS = 4

export type Folders = ReturnType<typeof createFolders>

export function createFolders(api: () => Pick<ServerApi, "file">, policy: PickerPolicy) {
  const [root, setRoot] = createSignal("")
  const [status, setStatus] = createSignal<"loading" | "listed" | "failed">("loading")
  /** The tree paths of each folder's entries, by that of the folder. The root's is empty. */
  const [listings, setListings] = createSignal<ReadonlyMap<string, readonly string[]>>(new Map())
  const [expanded, setExpanded] = createSignal<ReadonlySet<string>>(new Set())
  // Both are replaced by each navigation: a network folder that never answers must not block the next one.
  let queue = createPriorityTaskQueue<void>(MAX_RUNNING)
  let requests = new AbortController()
  onCleanup(() => requests.abort())

  const rows = createMemo(() => {
    const listed = listings()
    const expandedFolders: ReadonlySet<string> = expanded()
    const visible: string[] = []
    function add(folder: string) {
      for (const path of listed.get(folder) ?? []) {
        visible.push(path)
        if (expandedFolders.has(path)) add(path)
      }
    }
    add("")
    return visible
  })

  async function navigate(path: string) {
    requests.abort()
    queue = createPriorityTaskQueue<void>(MAX_RUNNING)
    requests = new AbortController()
    const { signal } = requests
    batch(() => {
      setRoot(path)
      setStatus("loading")
      setListings(new Map())
      setExpanded(new Set<string>())
    })
    await loadFolder("")
    if (!signal.aborted) setStatus(listings().has("") ? "listed" : "failed")
  }

  function toggle(folder: string) {
    const next = new Set(expanded())
    if (!next.delete(folder)) next.add(folder)
    setExpanded(next)
    if (next.has(folder)) void loadFolder(folder)
  }

  async function loadFolder(folder: string) {
    const { signal } = requests
    await list(folder, "user")
    if (signal.aborted) return
    const subfolders = (listings().get(folder) ?? []).filter(
      (path) => isFolder(path) && !getFilename(path).startsWith(".")
    )
    for (const path of subfolders.slice(0, PRELOADED_FOLDERS)) void list(path, "background")
  }

  async function list(folder: string, priority: TaskPriority) {
    if (listings().has(folder)) return
    const { signal } = requests
    const directory = absoluteTreePath(root(), folder)
    await queue.schedule(folder, priority, async () => {
      if (signal.aborted) return
      try {
        const { data } = await api().file.list({ location: { directory } }, { signal })
        const entries = policy.entries(
          folder,
          data.map(({ path, type }) => ({ name: getFilename(path), type }))
        )
        if (!signal.aborted) setListings((known) => new Map(known).set(folder, entries))
      } catch (error) {
        if (!signal.aborted) console.warn("A folder could not be listed", directory, error)
      }
    })
  }

  return { root, status, rows, navigate, toggle, isExpanded: (path: string) => expanded().has(path) }
}

export const isFolder = (treePath: string) => treePath.endsWith("/")

/** Returns the folders that contain a tree path, the outermost first. */
export const ancestorsOf = (treePath: string) =>
  [...treePath.slice(0, -1).matchAll(/\//g)].map(({ index }) => treePath.slice(0, index + 1))
