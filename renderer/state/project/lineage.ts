// Sessions form trees: the session of a subagent has the id of its parent session.

interface SessionLink {
  readonly id: string
  readonly parentID?: string | undefined
}

/** Returns the ids of the session and its known ancestors. */
export function sessionLineage(find: (id: string) => SessionLink | undefined, sessionID: string) {
  const lineage = new Set([sessionID])
  for (const id of lineage) {
    const parentID = find(id)?.parentID
    if (parentID) lineage.add(parentID)
  }
  return [...lineage]
}

/** Returns the child of the root session that is the active session or one of its ancestors. */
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
