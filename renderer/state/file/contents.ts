import { batch, getListener, onCleanup, untrack } from "solid-js"
import type { FileContent } from "#common/records/file.ts"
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
  const followerCounts = new Map<string, number>()
  const request = coalesceReads(readFile)
  let isAlive = true

  onCleanup(() => {
    isAlive = false
    for (const path of cached.keys()) releaseContent(path)
  })

  function get(path: string) {
    const content = cached.get(path)
    if (content) options.budget.touch(content)
    if (getListener()) countFollower(path)
    return files[fileKey(path)]
  }

  function countFollower(path: string) {
    const add = (count: number) => followerCounts.set(path, (followerCounts.get(path) ?? 0) + count)
    add(1)
    onCleanup(() => add(-1))
  }

  function load(path: string, force = false) {
    return untrack(() => (!path || (!force && files[fileKey(path)]?.loaded) ? Promise.resolve() : request(path, force)))
  }

  async function readFile(path: string) {
    if (!isAlive) return
    changeFile(path, { loading: true, error: undefined })
    try {
      const content = await options.read(path)
      if (isAlive) cacheContent(path, content)
    } catch (error) {
      if (!isAlive) return
      const message = options.describe(error)
      changeFile(path, { loading: false, error: message })
      // No error for a file that is already shown: its last content stays, and the next change reads it again.
      if (!cached.has(path)) options.onError(message)
    }
  }

  function cacheContent(path: string, content: FileContent) {
    const evict = () => {
      cached.delete(path)
      changeFile(path, { loaded: false, content: undefined })
    }
    const entry = { bytes: approxBytes(content), evict }
    releaseContent(path)
    cached.set(path, entry)
    // Keeps the same record if the content is equal, because a preview is rendered again for each new one.
    const previous = files[fileKey(path)]?.content
    const isSame =
      previous?.type === content.type && previous.content === content.content && previous.diff === content.diff
    batch(() => {
      changeFile(path, { loading: false, loaded: true, ...(!isSame && { content }) })
      options.budget.add(entry)
    })
  }

  function releaseContent(path: string) {
    const content = cached.get(path)
    if (content) options.budget.remove(content)
    cached.delete(path)
  }

  function changeFile(path: string, changes: Partial<FileState>) {
    update((draft) => Object.assign((draft[fileKey(path)] ??= { path, name: path.replace(/^.*[/\\]/, "") }), changes))
  }

  /** Reads a file again that may have changed. If it isn't shown, its content is dropped and read when it is needed. */
  function refresh(path: string) {
    const file = untrack(() => files[fileKey(path)])
    if (!file) return
    if (followerCounts.get(path) || file.loading) return void request(path, true)
    const content = cached.get(path)
    releaseContent(path)
    content?.evict()
  }

  return { get, load, refresh, refreshAll: () => [...cached.keys()].forEach(refresh) }
}

/** The prefix is needed because a file may be called "constructor", which is a property of every object. */
export const fileKey = (path: string) => `/${path}`
