// Recently opened documents. A visit stores only an id; the details come from the lists, or are fetched.

import { createEffect, createMemo, createSignal, on } from "solid-js"
import type { WritingDocument } from "#common/bridge/writing.ts"
import type { LatexProject } from "#common/latex/records.ts"
import { answerOf, type DocumentsBridge } from "#renderer/documents/bridge.ts"
import type { DocumentsController } from "#renderer/documents/documents-controller.ts"
import { processConcurrently } from "#renderer/documents/list/queue.ts"
import type { DocumentTarget, DocumentVisit } from "#renderer/documents/props.ts"
import { timeMs } from "#renderer/documents/time.ts"
import {
  containsQuery,
  documentKey,
  type DocumentKind,
  type DocumentType,
  matchesFilter,
  showsKind,
  typeOf
} from "#renderer/documents/types.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState } from "#renderer/kit/state.ts"

/**
 * Carries all that `cards` filters and sorts by, so a row from a list and a fetched one are
 * interchangeable there.
 */
export interface RecentDocumentRow extends DocumentTarget {
  type: DocumentType
  /**
   * Also takes the place of the opening time in `cards` if a visit has none.
   */
  updated: string | null | undefined
  /** Only for writing documents. */
  projectID?: string | null | undefined
}

const MAX_CARDS = 3
/**
 * Of 30 visits that the lists lack, one refresh requests the first 20.
 */
const MAX_FETCHED = 20

/**
 * Joins each visit with its row from the lists or, failing that, with one fetched by `refresh`.
 * Call it under a Solid owner, which disposes of the memos and the effect.
 */
export function createRecents({ props, bridge, active, filter, query, latex, writing, trashes }: DocumentsController) {
  // By `documentKey`. An undefined entry records that a fetch found nothing to show.
  const [fetchedRows, update] = createState<Record<string, RecentDocumentRow | undefined>>({})
  const [failedKinds, setFailedKinds] = createSignal<DocumentKind[]>([])
  const [loading, setLoading] = createSignal(false)
  const freshness = createFreshness()
  const lists = { latex: latex.state, word: writing.ownDocuments.state }
  const projectName = (row: RecentDocumentRow) => writing.projects.find(row.projectID)?.name ?? ""

  // Follows the lists: a document that they load later leaves `missingVisits` without a fetch.
  const listedRows = createMemo(() => {
    const rows = [...writing.documents().map(writingRow), ...latex.state.projects.map(latexRow)]
    return new Map(rows.map((row) => [documentKey(row), row]))
  })

  /** If the complete list lacks a LaTeX project, it was deleted elsewhere. Fetching it would fail each time. */
  const mayExist = ({ kind, id }: DocumentVisit) =>
    kind === "word" ? Boolean(bridge.word) : !trashes.latex.isTrashed(id) && (latex.state.hasMore || latex.state.failed)

  // Of repeated visits the first one counts: A, B, A becomes A, B, with the opening time of the
  // first A.
  const existingVisits = createMemo(() =>
    props.visits
      .filter(
        (visit, index, visits) => index === visits.findIndex((first) => documentKey(first) === documentKey(visit))
      )
      .filter((visit) => listedRows().has(documentKey(visit)) || mayExist(visit))
  )

  // A list that is still loading may yet bring the document, so visits of its kind wait until it
  // is done.
  const missingVisits = createMemo(() =>
    existingVisits()
      .filter((visit) => !listedRows().has(documentKey(visit)) && !lists[visit.kind].loading)
      .slice(0, MAX_FETCHED)
  )
  // Joined to a string, so that the effect below runs only when the keys differ, not whenever a
  // list changes. Becoming active turns "" into the keys and thereby starts a fetch.
  const missingKeys = createMemo(() => (active() ? missingVisits().map(documentKey).join() : ""))

  async function refresh() {
    // Marks this run as the current one. An older run that finds itself superseded publishes
    // neither rows nor failures.
    const isFresh = freshness.supersede()
    const failures: DocumentKind[] = []
    setLoading(true)
    await processConcurrently(
      [...missingVisits()],
      () => isFresh() && active(),
      async (visit) => {
        const row = await fetchRow(bridge, visit)
        // A failure leaves an earlier row of the same document in place, so its card stays.
        if (row === "failed") failures.push(visit.kind)
        else if (isFresh()) update((draft) => (draft[documentKey(visit)] = row))
      }
    )
    // By now `loading` belongs to the newer run; clearing it here would end that run's loading
    // state too early.
    if (!isFresh()) return
    setFailedKinds(failures)
    setLoading(false)
  }
  createEffect(on(missingKeys, () => void refresh()))

  // The limit comes last: cut earlier, the three newest visits could all fail the filter and leave
  // no card although older ones match.
  const cards = createMemo(() =>
    existingVisits()
      .flatMap((visit) => {
        // The list's row wins, because a fetched one isn't updated when the list changes.
        const row = listedRows().get(documentKey(visit)) ?? fetchedRows[documentKey(visit)]
        // With `opened` 0 and a known update time, the visit sorts by that time. A visit without a
        // row yields no card.
        return row ? [{ row, opened: visit.opened || timeMs(row.updated) }] : []
      })
      .sort((a, b) => b.opened - a.opened)
      .map(({ row }) => row)
      .filter((row) => matchesFilter(filter(), row.type) && containsQuery(`${row.title} ${projectName(row)}`, query()))
      .filter(({ projectID }) => writing.projects.find(projectID) || !trashes.word.isTrashed(projectID))
      .slice(0, MAX_CARDS)
  )

  // A failed LaTeX fetch doesn't count while the filter hides LaTeX projects.
  return { cards, projectName, loading, refresh, failed: () => failedKinds().some((kind) => showsKind(filter(), kind)) }
}

/** Returns undefined for a document that is trashed, deleted, or no longer accessible to the user. */
async function fetchRow(bridge: DocumentsBridge, { kind, id }: DocumentVisit) {
  if (kind === "latex") {
    const answer = await answerOf(bridge.latex.project(id))
    // The list of projects explains this one.
    if (!answer.ok && answer.code === "newer-data") return undefined
    // An answer for another id counts as failed, so that it can't be stored under this visit's
    // key.
    return answer.ok && answer.value.id === id ? latexRow(answer.value) : "failed"
  }
  const answer = await answerOf(bridge.word?.execute({ op: "document", documentID: id }))
  // These two codes settle the matter: no card and no failure message. Any other code is reported,
  // and the user can retry.
  if (!answer.ok) return answer.code === "permission" || answer.code === "missing" ? undefined : "failed"
  const { document } = answer.value
  if (document.id !== id) return "failed"
  return document.is_archived ? undefined : writingRow(document)
}

const writingRow = (document: WritingDocument): RecentDocumentRow => ({
  kind: "word",
  id: document.id,
  title: document.title,
  docType: document.doc_type,
  type: typeOf(document),
  updated: document.updated_at,
  projectID: document.project_id
})

const latexRow = ({ id, title, updatedAt }: LatexProject): RecentDocumentRow => ({
  kind: "latex",
  id,
  title,
  type: "latex",
  updated: updatedAt
})
