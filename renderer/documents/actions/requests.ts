// The operations of the home's dialog, and the request for each.

import type { DesktopResult } from "#common/bridge/result.ts"
import type { LatexEngine } from "#common/latex/engine.ts"
import type { DocumentsHomeProps } from "#renderer/documents/props.ts"
import type { DocumentKind } from "#renderer/documents/types.ts"

/**
 * Derived from the table, so a new entry in `ACTIONS` becomes a valid action without a second list
 * to update.
 */
export type DocumentAction = keyof typeof ACTIONS

/** The operation that the dialog is open for, and the user's input. */
export interface ActionForm {
  action: DocumentAction
  /** The project or document, or for a new document the project that it is added to. Empty if there is none. */
  id: string
  /** For "join", the invitation code. */
  title: string
  /**
   * Only `createLatex` sends it, and `isComplete` demands it only there.
   */
  engine?: LatexEngine | undefined
}

/**
 * `send` gives undefined when the operation needs `bridge.word` and it is missing. `answerOf`
 * accepts such a value and turns it into the `unavailable` failure.
 */
interface Action {
  kind: DocumentKind
  verb: "create" | "rename" | "delete" | "join"
  send(home: DocumentsHomeProps, form: ActionForm): Promise<DesktopResult<unknown>> | undefined
}

/**
 * Checked with `satisfies` instead of a type annotation: an annotation as a record would widen the
 * keys to `string`, and `DocumentAction` would lose its names.
 */
export const ACTIONS = {
  createLatex: {
    kind: "latex",
    verb: "create",
    send: ({ bridge }, { title, engine }) => bridge.manageProject({ product: "latex", action: "create", title, engine })
  },
  renameLatex: {
    kind: "latex",
    verb: "rename",
    send: ({ bridge }, { id, title }) =>
      bridge.manageProject({ product: "latex", action: "rename", projectID: id, title })
  },
  deleteLatex: {
    kind: "latex",
    verb: "delete",
    // Deleting a LaTeX project goes through `deletion` with the account's ID, not through
    // `manageProject` like creating and renaming.
    send: ({ deletion, accountID }, { id }) => deletion.remove(id, accountID)
  },
  createProject: {
    kind: "word",
    verb: "create",
    send: ({ bridge }, { title }) => bridge.word?.execute({ op: "createProject", name: title })
  },
  renameProject: {
    kind: "word",
    verb: "rename",
    send: ({ bridge }, { id, title }) => bridge.word?.execute({ op: "renameProject", projectID: id, name: title })
  },
  deleteProject: {
    kind: "word",
    verb: "delete",
    send: ({ bridge }, { id }) => bridge.word?.execute({ op: "deleteProject", projectID: id })
  },
  createDocument: {
    kind: "word",
    verb: "create",
    // An empty `id` spreads to nothing, so the request has no `projectID` key at all. With `own`
    // as the ID it carries `projectID: "own"`.
    send: ({ bridge }, { id, title }) =>
      bridge.word?.execute({ op: "createDocument", title, ...(id && { projectID: id }) })
  },
  renameDocument: {
    kind: "word",
    verb: "rename",
    send: ({ bridge }, { id, title }) => bridge.word?.execute({ op: "patch", documentID: id, patch: { title } })
  },
  deleteDocument: {
    kind: "word",
    verb: "delete",
    send: ({ bridge }, { id }) => bridge.word?.execute({ op: "deleteDocument", documentID: id })
  },
  join: {
    kind: "word",
    verb: "join",
    // The form has one text field, so the invitation code arrives as `title` and leaves as
    // `token`.
    send: ({ bridge }, { title }) => bridge.word?.execute({ op: "join", token: title })
  }
} satisfies Record<string, Action>

/**
 * Deleting needs no input. Other actions need a title that isn't blank: two spaces trim to nothing
 * and fail. `createLatex` with a title but no engine fails as well, while `renameLatex` with the
 * same form passes. The trimming is for this check only and doesn't change the form.
 */
export const isComplete = ({ action, title, engine }: ActionForm) =>
  ACTIONS[action].verb === "delete" || (title.trim() !== "" && (action !== "createLatex" || engine !== undefined))
