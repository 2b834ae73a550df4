import { batch, getListener, onCleanup, untrack } from "solid-js"
import type { FileContent } from "#common/file.ts"
import { createState } from "#renderer/kit/state.ts"
import { approxBytes, type CachedContent, type ContentBudget } from "#renderer/state/file/budget.ts"
import { coalesceReads } from "#renderer/state/file/reads.ts"

interface FileState {
  path: string
  name: string
  loading?: boolean
  loaded?: boolean
  error?: string | undefined
  content?: FileContent | undefined
}

/** Caches the requested files of one directory. Responses after the owner was disposed are ignored. */
export function createFileContents(options: {
  read: (path: string) => Promise<FileContent>
  budget: ContentBudget
  describe: (error: unknown) => string
  onError: (message: string) => void
}) {
  const [files, update] = createState<Record<string, FileState>>({})
  const cached = new Map<string, CachedContent>()
  /** How many components and computations use a file. */
  const followers = new Map<string, number>()
  const request = coalesceReads(read)
  let alive = true

  onCleanup(() => {
    alive = false
    for (const path of cached.keys()) release(path)
  })

  function get(path: string) {
    const content = cached.get(path)
    if (content) options.budget.touch(content)
    if (getListener()) follow(path)
    return files[fileKey(path)]
  }

  function follow(path: string) {
    const add = (count: number) => followers.set(path, (followers.get(path) ?? 0) + count)
    add(1)
    onCleanup(() => add(-1))
  }

  function load(path: string, force = false) {
    return untrack(() => (!path || (!force && files[fileKey(path)]?.loaded) ? Promise.resolve() : request(path, force)))
  }

  async function read(path: string) {
    if (!alive) return
    change(path, { loading: true, error: undefined })
    try {
      const content = await options.read(path)
      if (alive) cache(path, content)
    } catch (error) {
      if (!alive) return
      const message = options.describe(error)
      change(path, { loading: false, error: message })
      // No error for a file that is already shown: its last content stays, and the next change reads it again.
      if (!cached.has(path)) options.onError(message)
    }
  }

  function cache(path: string, content: FileContent) {
    const evict = () => {
      cached.delete(path)
      change(path, { loaded: false, content: undefined })
    }
    const entry = { bytes: approxBytes(content), evict }
    release(path)
    cached.set(path, entry)
    // Keeps the same record if the content is equal, because a preview is rendered again for each new one.
    const known = files[fileKey(path)]?.content
    const isSame = known?.type === content.type && known.content === content.content && known.diff === content.diff
    batch(() => {
      change(path, { loading: false, loaded: true, ...(!isSame && { content }) })
      options.budget.add(entry)
    })
  }

  function release(path: string) {
    const content = cached.get(path)
    if (content) options.budget.remove(content)
    cached.delete(path)
  }

  function change(path: string, changes: Partial<FileState>) {
    update((draft) => Object.assign((draft[fileKey(path)] ??= { path, name: path.replace(/^.*[/\\]/, "") }), changes))
  }

  /** Reads a file again that may have changed. If it isn't shown, its content is dropped and read when it is needed. */
  function refresh(path: string) {
    const file = untrack(() => files[fileKey(path)])
    if (!file) return
    if (followers.get(path) || file.loading) return void request(path, true)
    const content = cached.get(path)
    release(path)
    content?.evict()
  }

  return { get, load, refresh, refreshAll: () => [...cached.keys()].forEach(refresh) }
}

/** The prefix is needed because a file may be called "constructor", which is a property of every object. */
export const fileKey = (path: string) => `/${path}`
