// The account's LaTeX projects, loaded in pages.

import type { LatexProject } from "#common/latex/records.ts"
import { answerOf, type DocumentsBridge } from "#renderer/documents/bridge.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState, overwrite, snapshot } from "#renderer/kit/state.ts"

export const LATEX_PAGE_SIZE = 100

export function createLatexList(latex: Pick<DocumentsBridge["latex"], "projects">) {
  const [state, update] = createState({
    projects: [] as LatexProject[],
    loading: false,
    failed: false as boolean | "newer-data",
    hasMore: false
  })
  const freshness = createFreshness()
  let readCount = 0
  let hasRequestedMore = false

  /** Loads the next page, or without `more` reloads all pages loaded so far. A failure leaves the list unchanged. */
  async function load(more = false) {
    if (more && state.loading) return
    const isFresh = freshness.supersede()
    const projectsByID = new Map(more ? snapshot(state.projects).map((project) => [project.id, project]) : [])
    let offset = more ? readCount : 0
    let isFull: boolean
    hasRequestedMore = more
    update((draft) => (draft.loading = true))
    do {
      const page = await answerOf(latex.projects({ offset, limit: LATEX_PAGE_SIZE }))
      if (!isFresh()) return
      if (!page.ok) {
        const failed = page.code === "newer-data" ? page.code : true
        return update((draft) => Object.assign(draft, { loading: false, failed }))
      }
      for (const project of page.value) projectsByID.set(project.id, project)
      offset += page.value.length
      isFull = page.value.length >= LATEX_PAGE_SIZE
    } while (isFull && offset < readCount)
    readCount = offset
    update((draft) =>
      overwrite(draft, { projects: [...projectsByID.values()], loading: false, failed: false, hasMore: isFull })
    )
  }

  return {
    state,
    load,
    retry: () => load(hasRequestedMore),
    find: (id: string) => state.projects.find((project) => project.id === id),
    drop: (id: string) => update((draft) => (draft.projects = draft.projects.filter((project) => project.id !== id)))
  }
}
