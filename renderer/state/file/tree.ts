import { onCleanup, untrack } from "solid-js"
import type { FileNode } from "#common/file.ts"
import { createState, overwrite } from "#renderer/kit/state.ts"
import { slot } from "./contents.ts"
import { createReads } from "./reads.ts"

export interface DirectoryState {
  expanded: boolean
  loaded?: boolean
  loading?: boolean
  error?: string | undefined
  /** The paths of its entries, in the server's order. */
  children?: string[]
}

interface Tree {
  node: Record<string, FileNode>
  dir: Record<string, DirectoryState>
}

/** The tree of one project directory, listed one folder at a time. The root is "". */
export function createFileTreeStore(options: {
  normalizeDir: (path: string) => string
  list: (directory: string) => Promise<readonly FileNode[]>
  describe: (error: unknown) => string
  onError: (message: string) => void
}) {
  const [tree, update] = createState<Tree>({ node: {}, dir: { [slot("")]: { expanded: true } } })
  const request = createReads(list)
  let alive = true
  onCleanup(() => (alive = false))

  const dirState = (directory: string) => tree.dir[slot(options.normalizeDir(directory))]
  const node = (path: string) => tree.node[slot(options.normalizeDir(path))]
  const children = (directory: string) => dirState(directory)?.children?.flatMap((path) => node(path) ?? []) ?? []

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
    if (!alive) return
    change(directory, { loading: true, error: undefined })
    try {
      const entries = await options.list(directory)
      if (alive) update((draft) => store(draft, directory, entries))
    } catch (error) {
      if (!alive) return
      const message = options.describe(error)
      change(directory, { loading: false, error: message })
      options.onError(message)
    }
  }

  function store(draft: Tree, directory: string, entries: readonly FileNode[]) {
    const paths = entries.map((entry) => entry.path)
    const present = new Set(paths)
    const state = (draft.dir[slot(directory)] ??= { expanded: false })
    for (const path of state.children ?? []) if (!present.has(path)) forget(draft, path)
    for (const entry of entries) {
      // In place, so that the rows of a folder that is listed again stay on the page.
      const known = node(entry.path)
      if (known) overwrite(known, entry)
      else draft.node[slot(options.normalizeDir(entry.path))] = entry
    }
    Object.assign(state, { loaded: true, loading: false, children: paths })
  }

  /** A folder keeps whether it was expanded, but is listed anew if it comes back. */
  function forget(draft: Tree, path: string) {
    const key = slot(options.normalizeDir(path))
    delete draft.node[key]
    const state = draft.dir[key]
    if (!state) return
    for (const child of state.children ?? []) forget(draft, child)
    draft.dir[key] = { expanded: state.expanded }
  }

  function change(directory: string, changes: Partial<DirectoryState>) {
    update((draft) => Object.assign((draft.dir[slot(directory)] ??= { expanded: false }), changes))
  }

  /** True while the first listing runs too, since that may miss a change that happens meanwhile. */
  const isListed = (directory: string) => Boolean(dirState(directory)?.loaded || dirState(directory)?.loading)

  function refreshAll() {
    for (const [key, { loaded }] of Object.entries(tree.dir)) if (loaded) void request(key.slice(slot("").length), true)
  }

  return { refreshAll, listDir, expandDir, collapseDir, dirState, children, node, isListed }
}
