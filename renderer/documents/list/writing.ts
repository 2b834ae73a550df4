// Writing projects and their documents. The account's list lacks documents of shared projects, so they load separately.

import { createMemo } from "solid-js"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { WritingDocument, WritingProject } from "#common/bridge/writing.ts"
import { answerOf, type WritingBridge } from "#renderer/documents/bridge.ts"
import { processConcurrently } from "#renderer/documents/list/queue.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState, overwrite } from "#renderer/kit/state.ts"

export const isShared = (role: string | undefined) => Boolean(role) && role !== "owner"
export const mayEdit = (role: string | undefined) => role === "owner" || role === "editor"

export function createWritingLists(word: WritingBridge | undefined, showsWriting: () => boolean) {
  const projects = createList(word && (() => word.execute({ op: "projects" })), (answer) => answer.projects)
  const ownDocuments = createList(word && (() => word.execute({ op: "documents" })), (answer) => answer.documents)
  const [shared, update] = createState({
    loading: false,
    documents: {} as Record<string, WritingDocument[]>,
    failed: {} as Record<string, boolean>
  })
  const freshness = createFreshness()
  const sharedProjects = () => projects.state.items.filter((project) => isShared(project.my_role))

  /** If a document is in both lists, the one from the account's own list is used. */
  const documents = createMemo(() => {
    const others = sharedProjects().flatMap(({ id }) => shared.documents[id] ?? [])
    return [...new Map([...others, ...ownDocuments.state.items].map((document) => [document.id, document])).values()]
  })

  async function loadShared(onlyFailed = false) {
    const isFresh = freshness.supersede()
    const projectsToLoad = sharedProjects().filter(({ id }) => !onlyFailed || shared.failed[id])
    update((draft) => (draft.loading = projectsToLoad.length > 0))
    await processConcurrently(
      projectsToLoad,
      () => isFresh() && showsWriting(),
      (project) => loadProject(project, isFresh)
    )
    if (isFresh()) update((draft) => (draft.loading = false))
  }

  async function loadProject({ id }: WritingProject, isFresh: () => boolean) {
    const answer = await answerOf(word?.execute({ op: "documents", projectID: id }))
    if (!isFresh()) return
    update((draft) => {
      draft.failed[id] = !answer.ok
      if (answer.ok) overwrite((draft.documents[id] ??= []), answer.value.documents)
    })
  }

  function dropDocument(documentID: string) {
    ownDocuments.drop(documentID)
    update((draft) => {
      for (const [projectID, listed] of Object.entries(draft.documents))
        draft.documents[projectID] = listed.filter(({ id }) => id !== documentID)
    })
  }

  return {
    projects,
    ownDocuments,
    documents,
    sharedLoading: () => shared.loading,
    sharedFailed: () => sharedProjects().some(({ id }) => shared.failed[id]),
    loadShared,
    loadProjects: () => projects.load().then(() => loadShared()),
    dropDocument
  }
}

/** A list that keeps its items when a reload fails. */
function createList<Answer, Item extends { id: string }>(
  request: (() => Promise<DesktopResult<Answer>>) | undefined,
  itemsOf: (answer: Answer) => Item[]
) {
  const [state, update] = createState({ items: [] as Item[], loading: false, failed: false })
  const freshness = createFreshness()

  async function load() {
    if (!request) return
    const isFresh = freshness.supersede()
    update((draft) => (draft.loading = true))
    const answer = await answerOf(request())
    if (!isFresh()) return
    update((draft) => {
      Object.assign(draft, { loading: false, failed: !answer.ok })
      if (answer.ok) overwrite(draft.items, itemsOf(answer.value))
    })
  }

  return {
    state,
    load,
    find: (id: string | null | undefined) => state.items.find((item) => item.id === id),
    drop: (id: string) => update((draft) => (draft.items = draft.items.filter((item) => item.id !== id)))
  }
}
