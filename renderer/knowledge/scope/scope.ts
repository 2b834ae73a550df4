// The collections and files that the agent may search. Changes show at once, and are reverted if saving fails.

import { createComputed, createMemo, on } from "solid-js"
import { FILE_LIMIT, type KnowledgeLibrary, type KnowledgeSelection } from "#common/cloud/knowledge.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState, snapshot } from "#renderer/kit/state.ts"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export type KnowledgeScope = ReturnType<typeof createKnowledgeScope>

type ScopeBridge = Pick<KnowledgeBridge, "library" | "select">

interface KnowledgeState {
  library: KnowledgeLibrary | undefined
  selection: KnowledgeSelection
  loading: boolean
  error: false | "login" | "newer-data" | "unavailable" | "save" | "lost"
}

const AUTOMATIC: KnowledgeSelection = { collections: [], documents: [], auto: true }
const INITIAL: KnowledgeState = { library: undefined, selection: AUTOMATIC, loading: false, error: false }

/** Each change resolves to "failed" if it was the latest one and could not be saved. */
export function createKnowledgeScope(bridge: ScopeBridge | undefined, account: () => string) {
  const [state, update] = createState(INITIAL)
  const set = (change: Partial<KnowledgeState>) => update((draft) => Object.assign(draft, snapshot(change)))
  const loads = createFreshness()
  const saves = createFreshness()
  let saveState = { confirmed: AUTOMATIC, pending: 0, started: 0 }
  let queue: Promise<unknown> = Promise.resolve()

  const all = () => state.library?.knowledge.map(({ id }) => id) ?? []
  const collections = () => (state.selection.auto ? all() : state.selection.collections)
  const setCollections = (ids: readonly string[]) => save({ collections: [...new Set(ids)], auto: false })

  async function load() {
    if (!bridge || !account()) return
    const isFresh = loads.supersede()
    const before = { ...saveState }
    set({ loading: true, error: false })
    const answer = await bridge.library().catch(logFailure("read the knowledge library"))
    if (!isFresh()) return
    if (!answer?.ok) {
      const code = answer?.code
      return set({ loading: false, error: code === "login" || code === "newer-data" ? code : "unavailable" })
    }
    // A selection that the user changed during the request is newer than the one in this answer.
    if (before.pending > 0 || before.started !== saveState.started)
      return set({ loading: false, library: answer.value })
    saveState.confirmed = knownSelection(answer.value)
    const error = answer.value.selection.isLost ? "lost" : false
    set({ loading: false, library: answer.value, selection: saveState.confirmed, error })
  }

  function save(change: Partial<KnowledgeSelection>) {
    if (!bridge || !account()) return undefined
    const isFresh = saves.capture()
    const selection = { ...snapshot(state.selection), ...change }
    saveState.started++
    saveState.pending++
    set({ selection, ...((state.error === "save" || state.error === "lost") && { error: false }) })

    const saved = queue.then(async () => {
      const answer = isFresh()
        ? await bridge.select(selection).catch(logFailure("save the knowledge scope"))
        : undefined
      if (!isFresh()) return undefined
      if (answer?.ok) saveState.confirmed = answer.value
      if (--saveState.pending > 0) return undefined
      set({ selection: saveState.confirmed, ...(!answer?.ok && { error: "save" }) })
      return answer?.ok ? undefined : ("failed" as const)
    })
    queue = saved
    return saved
  }

  function toggle(kind: "collections" | "documents", id: string, isOn: boolean) {
    const others = (ids: readonly string[]) => ids.filter((other) => other !== id)
    // The first collection checked in the automatic scope becomes the only one.
    if (kind === "collections")
      return setCollections(isOn ? [...(state.selection.auto ? [] : collections()), id] : others(collections()))
    const documents = others(state.selection.documents)
    if (isOn && documents.length >= FILE_LIMIT) return undefined
    return save({ documents: isOn ? [...documents, id] : documents })
  }

  const currentAccount = createMemo(account)
  createComputed(
    on(currentAccount, () => {
      loads.invalidate()
      saves.invalidate()
      saveState = { confirmed: AUTOMATIC, pending: 0, started: 0 }
      set(INITIAL)
      void load()
    })
  )

  return {
    state,
    load,
    toggle,
    setCollections,
    selectAll: () => setCollections(all()),
    automatic: () => save({ collections: [], auto: true }),
    collections,
    all,
    chosen: (id: string) => collections().includes(id),
    name: (id: string) => state.library?.knowledge.find((collection) => collection.id === id)?.name ?? "",
    available: () => bridge !== undefined
  }
}

/** Removes collections and files that have been deleted since they were selected. */
const knownSelection = ({ selection, knowledge, files }: KnowledgeLibrary): KnowledgeSelection => ({
  collections: selection.collections.filter((id) => knowledge.some((collection) => collection.id === id)),
  documents: selection.documents.filter((id) => files.some((file) => file.id === id)),
  auto: Boolean(selection.auto)
})
