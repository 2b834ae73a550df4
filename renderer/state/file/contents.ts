import { batch, getListener, onCleanup, untrack } from "solid-js"
import type { FileContent } from "#common/file.ts"
import { createState } from "#renderer/kit/state.ts"
import { approxBytes, type ContentBudget, type HeldContent } from "#renderer/state/file/budget.ts"
import { createReads } from "#renderer/state/file/reads.ts"

interface FileState {
  path: string
  name: string
  loading?: boolean
  loaded?: boolean
  error?: string | undefined
  content?: FileContent | undefined
}

/** The files of one directory that were asked for. Answers that arrive after the owner is gone are dropped. */
export function createFileContents(options: {
  read: (path: string) => Promise<FileContent>
  budget: ContentBudget
  describe: (error: unknown) => string
  onError: (message: string) => void
}) {
  const [files, update] = createState<Record<string, FileState>>({})
  const held = new Map<string, HeldContent>()
  /** How many views and computations follow a file. */
  const followers = new Map<string, number>()
  const request = createReads(read)
  let alive = true

  onCleanup(() => {
    alive = false
    for (const path of held.keys()) release(path)
  })

  function get(path: string) {
    const content = held.get(path)
    if (content) options.budget.touch(content)
    if (getListener()) follow(path)
    return files[slot(path)]
  }

  function follow(path: string) {
    const add = (count: number) => followers.set(path, (followers.get(path) ?? 0) + count)
    add(1)
    onCleanup(() => add(-1))
  }

  function load(path: string, force = false) {
    return untrack(() => (!path || (!force && files[slot(path)]?.loaded) ? Promise.resolve() : request(path, force)))
  }

  async function read(path: string) {
    if (!alive) return
    change(path, { loading: true, error: undefined })
    try {
      const content = await options.read(path)
      if (alive) hold(path, content)
    } catch (error) {
      if (!alive) return
      const message = options.describe(error)
      change(path, { loading: false, error: message })
      // Of a file that is shown, the last content stays, and the next change reads it again.
      if (!held.has(path)) options.onError(message)
    }
  }

  function hold(path: string, content: FileContent) {
    const evict = () => {
      held.delete(path)
      change(path, { loaded: false, content: undefined })
    }
    const entry = { bytes: approxBytes(content), evict }
    release(path)
    held.set(path, entry)
    // A preview is drawn anew for every new record.
    const known = files[slot(path)]?.content
    const isSame = known?.type === content.type && known.content === content.content && known.diff === content.diff
    batch(() => {
      change(path, { loading: false, loaded: true, ...(!isSame && { content }) })
      options.budget.add(entry)
    })
  }

  function release(path: string) {
    const content = held.get(path)
    if (content) options.budget.remove(content)
    held.delete(path)
  }

  function change(path: string, changes: Partial<FileState>) {
    update((draft) => Object.assign((draft[slot(path)] ??= { path, name: path.replace(/^.*[/\\]/, "") }), changes))
  }

  /** Reads a file again that may have changed; one that nobody looks at, only when somebody does. */
  function refresh(path: string) {
    const file = untrack(() => files[slot(path)])
    if (!file) return
    if (followers.get(path) || file.loading) return void request(path, true)
    const content = held.get(path)
    release(path)
    content?.evict()
  }

  return { get, load, refresh, refreshAll: () => [...held.keys()].forEach(refresh) }
}

/** A file may be called "constructor", which every object has already. */
export const slot = (path: string) => `/${path}`
