import type { Injected } from "#desktop/workbench/injected/contract.ts"

declare global {
  /** The product's own: the documents that are being edited together, by id. */
  var __lambrekCollab: ReadonlyMap<string, CollaborationSession> | Record<string, CollaborationSession> | undefined
}

interface CollaborationSession {
  status?: unknown
}

/** By the cheapest means that the page offers. It never replaces a document in which others are writing. */
const refresh: Injected<"writing-refresh"> = (documentID, onlyCanvas) => {
  if (new URLSearchParams(location.search).get("doc") !== documentID) return "inactive"
  if (ask("lambrek-canvas:refresh-request", documentID)) return "canvas"
  if (onlyCanvas) return "inactive"

  const sessions = globalThis.__lambrekCollab
  const session = sessions instanceof Map ? sessions.get(documentID) : Object(sessions)[documentID]
  if (typeof session?.status !== "function") return "legacy"
  ask("lambrek-pending-review:refresh-request", documentID)
  return "collaborative"
}
export default refresh

/** Whether a part of the page has taken the request. */
const ask = (name: string, documentId: string) =>
  !dispatchEvent(new CustomEvent(name, { cancelable: true, detail: { documentId } }))
