// Sessions form trees: one that an agent starts has the id of its parent.

interface SessionLink {
  readonly id: string
  readonly parentID?: string | undefined
}

/** The id of the session, of its parent, and so on as far as the parents are known. */
export function sessionLineage(find: (id: string) => SessionLink | undefined, sessionID: string) {
  const lineage = new Set([sessionID])
  for (const id of lineage) {
    const parentID = find(id)?.parentID
    if (parentID) lineage.add(parentID)
  }
  return [...lineage]
}

/** The child of the root that is the active session or one of its ancestors. */
export function childSessionOnPath<Session extends SessionLink>(
  sessions: readonly Session[],
  rootID: string,
  activeID: string | undefined
) {
  if (!activeID) return undefined
  const find = (id: string | undefined) => sessions.find((session) => session.id === id)
  const lineage = sessionLineage(find, activeID)
  return find(lineage[lineage.indexOf(rootID) - 1])
}
