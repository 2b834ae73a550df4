import type { Injected } from "#desktop/workbench/injected/contract.ts"

declare global {
  /** Set by the product: the collaboration sessions by document id. */
  var __lambrekCollab: ReadonlyMap<string, CollaborationSession> | Record<string, CollaborationSession> | undefined
}

interface CollaborationSession {
  status?: unknown
}

/** Updates a document in the cheapest way that the page supports. Never replaces one that others are editing. */
const refresh: Injected<"writing-refresh"> = (documentID, onlyCanvas) => {
  if (new URLSearchParams(location.search).get("doc") !== documentID) return "inactive"
  if (requestRefresh("lambrek-canvas:refresh-request", documentID)) return "canvas"
  if (onlyCanvas) return "inactive"

  const sessions = globalThis.__lambrekCollab
  const session = sessions instanceof Map ? sessions.get(documentID) : Object(sessions)[documentID]
  if (typeof session?.status !== "function") return "legacy"
  requestRefresh("lambrek-pending-review:refresh-request", documentID)
  return "collaborative"
}
export default refresh

/** Dispatches a request to the page, and returns whether it was handled. */
const requestRefresh = (name: string, documentId: string) =>
  !dispatchEvent(new CustomEvent(name, { cancelable: true, detail: { documentId } }))
