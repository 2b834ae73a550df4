// The trashed projects of one service. The list outlives the dialog, so a deletion can be added to it at once.

import { createSignal } from "solid-js"
import type { DesktopFailure, DesktopResult } from "#common/bridge/result.ts"
import { answerOf, type DocumentsBridge, type WritingBridge } from "#renderer/documents/bridge.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { removeStoredTexts } from "#renderer/latex/stored-texts.ts"

export interface TrashedProject {
  id: string
  name: string
  deleted_at: string
  /** When the service purges the project automatically, if it does. */
  purge_at?: string | null | undefined
}

export type TrashAction = "restore" | "purge"

interface TrashService {
  list(): Promise<DesktopResult<TrashedProject[]> | "unsupported">
  act(action: TrashAction, projectID: string): Promise<DesktopResult<unknown>>
}

/**
 * Keeps the list in a signal that a load replaces as a whole, while act and addProject change
 * single entries between loads. Both go through replaceProjects, so a load that is still running
 * can't bring back the state before their change.
 */
export function createProjectTrash(service: TrashService) {
  const [projects, setProjects] = createSignal<readonly TrashedProject[]>([])
  const freshness = createFreshness()
  const projectsWithout = (id: string) => projects().filter((project) => project.id !== id)

  /** Returns the text key of the error message if loading fails. */
  async function load() {
    const isFresh = freshness.supersede()
    const answer = await service.list()
    // An overtaken load returns undefined, just as a successful one does, so its caller sees no
    // error.
    if (!isFresh()) return undefined
    if (answer === "unsupported") return "quorvel.documents.trashRestartRequired"
    if (!answer.ok) return refusalText(answer) ?? "quorvel.documents.trashLoadFailed"
    setProjects(answer.value)
    return undefined
  }

  /** Discards a running load, whose answer may predate this change. */
  function replaceProjects(next: readonly TrashedProject[]) {
    freshness.invalidate()
    setProjects(next)
  }

  async function act(action: TrashAction, id: string) {
    const answer = await service.act(action, id)
    // The row goes only after the service has agreed. A failed action leaves the list and a
    // running load alone.
    if (answer.ok) replaceProjects(projectsWithout(id))
    return answer
  }

  return {
    projects,
    load,
    act,
    // An entry with the same id is dropped first, so the project is listed once. The time comes
    // from the local clock, and the entry has no purge_at until a load replaces it.
    addProject: (id: string, name: string) =>
      replaceProjects([{ id, name, deleted_at: new Date().toISOString() }, ...projectsWithout(id)]),
    isTrashed: (id: string | null | undefined) => projects().some((project) => project.id === id)
  }
}

/**
 * Gives a text key only for codes that have a message of their own. For other codes it returns
 * undefined, and the callers fall back to a general text.
 */
export function refusalText({ code }: DesktopFailure) {
  if (code === "newer-data") return "desktop.local.newerData"
  return code === "login" || code === "permission" ? (`quorvel.documents.${code}` as const) : undefined
}

export const latexTrashService = (latex: DocumentsBridge["latex"], accountID: string): TrashService => ({
  async list() {
    const answer = await answerOf(latex.trashedProjects(accountID))
    if (!answer.ok) return answer
    const value = answer.value.map(({ id, title, deletedAt, purgeAt }) => ({
      id,
      name: title,
      deleted_at: deletedAt,
      purge_at: purgeAt
    }))
    return { ok: true, value }
  },
  async act(action, projectID) {
    const answer = await answerOf(latex[`${action}Project`](projectID, accountID))
    // A restored project may still need its stored texts, so they are removed only after a purge
    // that succeeded.
    if (answer.ok && action === "purge") removeStoredTexts(accountID, projectID)
    return answer
  }
})

export const writingTrashService = (word: WritingBridge | undefined): TrashService => ({
  async list() {
    // Without the writing bridge the list is empty rather than failed, so the trash still opens
    // with the LaTeX projects and no error.
    if (!word) return { ok: true, value: [] }
    // Asks for the capability before the list, because load shows a different message for a
    // service without a project trash than for a refused request.
    const capabilities = await answerOf(word.execute({ op: "capabilities" }))
    if (!capabilities.ok) return capabilities
    if (!capabilities.value.projectTrash) return "unsupported"
    const answer = await answerOf(word.execute({ op: "trashedProjects" }))
    return answer.ok ? { ok: true, value: answer.value.projects } : answer
  },
  act: (action, projectID) => answerOf(word?.execute({ op: `${action}Project`, projectID }))
})
