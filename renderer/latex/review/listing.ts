// Keeps the list of a project's pending proposals up to date while its tab is visible.

import { batch, createComputed, createEffect, createMemo, createSignal, on, onCleanup } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { ReviewContext } from "#renderer/latex/review/latex-review-context.ts"
import { type LatexPendingBatch, latexPendingBatches } from "#renderer/latex/review/records.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export type Listing = ReturnType<typeof createListing>

interface Notice {
  accountID?: string | undefined
  projectID?: string | undefined
  module?: string | undefined
  latexApplied?: boolean | undefined
}

const NOTICE_DELAY_MS = 100
const POLL_MS = 4000
const NOTICES = ["quorvel:tool-result", "quorvel:tool-end", "quorvel:latex-review-resolved"] as const

export function createListing({ props, tab, state, set, scope }: ReviewContext) {
  // Compares by value. Otherwise every poll would render all proposals again.
  const [batches, setBatches] = createSignal<readonly LatexPendingBatch[]>([], {
    equals: (before, after) => JSON.stringify(before) === JSON.stringify(after)
  })
  const actions = createMemo(() => batches().flatMap((listed) => listed.actions))
  const isActive = createMemo(() => props.active && tab.state.project !== undefined)
  const requests = createFreshness({ scope })
  const lifetime = createFreshness({ scope })
  let timer: number | undefined

  /** `force` reloads after a decision even if the tab is hidden by then. Returns whether the list is up to date. */
  async function refresh(force = false) {
    if (!force && (!isActive() || state.busy)) return false
    const isLatest = requests.supersede()
    set({ loading: true })
    const answer = await props.bridge.latex.pending(tab.state.projectID).catch(logFailure("list the proposed edits"))
    if (!isLatest()) return false
    batch(() => {
      set({ loading: false, hasListFailed: !answer?.ok })
      if (answer?.ok) showBatches(latexPendingBatches(answer.value))
    })
    return Boolean(answer?.ok)
  }

  function showBatches(listed: readonly LatexPendingBatch[]) {
    const ifListed = (id: string) => (actions().some((action) => action.id === id) ? id : "")
    batch(() => {
      setBatches(listed)
      set({ focusID: ifListed(state.focusID), previewID: ifListed(state.previewID) })
    })
  }

  /** The answer to a running request would restore proposals that are being decided. */
  function cancelRefresh() {
    requests.invalidate()
    set({ loading: false })
  }

  function remove(ids: readonly string[]) {
    const remaining = batches().map((old) => ({ ...old, actions: old.actions.filter(({ id }) => !ids.includes(id)) }))
    showBatches(remaining.filter((listed) => listed.actions.length > 0))
  }

  function onNotice({ accountID = props.accountID, projectID, module = "latex", latexApplied }: Notice) {
    const isOurs = projectID === tab.state.projectID
    if (!isActive() || accountID !== props.accountID || (projectID && !isOurs)) return
    if (latexApplied && isOurs) showAppliedEdit().catch(logFailure("show an edit that the agent has applied"))
    if (module !== "latex") return
    clearTimeout(timer)
    timer = setTimeout(refresh, NOTICE_DELAY_MS)
  }

  /** With a shared text, the edit arrives by itself. */
  async function showAppliedEdit() {
    const isFresh = lifetime.capture()
    const files = await tab.refreshFiles()
    const { path, version, loading, composing, conflict } = tab.state
    if (!isFresh() || tab.dirty() || tab.collaboration() || loading || composing || conflict) return
    if ((files?.find((file) => file.path === path)?.version ?? 0) > version) await tab.openFile(path)
  }

  createComputed(on(scope, () => setBatches([])))
  const refreshKey = createMemo(() => JSON.stringify([scope(), isActive(), props.revision, tab.state.syncStatus]))
  createEffect(
    on(refreshKey, () => {
      onCleanup(() => clearTimeout(timer))
      void refresh()
    })
  )

  // Proposals that are withdrawn, or decided in another window, disappear without an event.
  const isPolling = createMemo(() => isActive() && actions().length > 0)
  createEffect(() => {
    if (!isPolling()) return
    // Skips a poll while a slow request runs: superseding it each time would never yield an answer.
    const poll = setInterval(() => state.loading || refresh(), POLL_MS)
    onCleanup(() => clearInterval(poll))
  })
  // oxlint-disable-next-line solid/reactivity -- an event listener
  for (const name of NOTICES) listenTo(name, onNotice)

  return { batches, actions, refresh, cancelRefresh, remove }
}
