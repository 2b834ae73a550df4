import type { Session } from "#common/records/session.ts"

/** The ids of the children of each session. */
type SessionTree = ReadonlyMap<string, readonly string[]>

/** Only reads `id` and `parentID`, so that a memo doesn't run again for each change of a session. */
export function sessionTree(sessions: readonly Pick<Session, "id" | "parentID">[]): SessionTree {
  const tree = new Map<string, string[]>()
  for (const { id, parentID } of sessions) if (parentID) tree.set(parentID, [...(tree.get(parentID) ?? []), id])
  return tree
}

/** Returns the session and then its descendants, breadth first. */
export function sessionFamily(tree: SessionTree, sessionID: string) {
  const family = new Set([sessionID])
  for (const id of family) for (const child of tree.get(id) ?? []) family.add(child)
  return [...family]
}

/** Returns the first open request of the session, or else of its nearest descendant that has one. */
export function sessionTreeRequest<Request>(
  tree: SessionTree,
  requests: Readonly<Record<string, readonly Request[] | undefined>>,
  sessionID: string | undefined,
  include: (request: Request) => boolean = () => true
) {
  for (const id of sessionID ? sessionFamily(tree, sessionID) : []) {
    const request = requests[id]?.find(include)
    if (request) return request
  }
  return undefined
}
