// Tells the gateway on whose bill a model call belongs.

interface Turn {
  sessionID: string
  turnID: string
}

/** A subagent talks in a session of its own, but what it spends is part of the turn that has started it. */
export function createTurnLabels() {
  /** By session: its latest turn, and the turn that pays for it. */
  const latest = new Map<string, { turnID: string; payer: Turn }>()

  function payerOf(turn: Turn, parentID: string | null) {
    const known = latest.get(turn.sessionID)
    if (known?.turnID === turn.turnID) return known.payer
    const payer = (parentID && latest.get(parentID)?.payer) || turn
    latest.set(turn.sessionID, { turnID: turn.turnID, payer })
    return payer
  }

  return (headers: Headers) => {
    const [sessionID, turnID] = [headers.get("x-session-id"), headers.get("X-Quorvel-Turn-ID")]
    if (!sessionID || !turnID) return headers
    const payer = payerOf({ sessionID, turnID }, headers.get("x-parent-session-id"))
    headers.set("X-Quorvel-Session-ID", payer.sessionID)
    headers.set("X-Quorvel-Turn-ID", payer.turnID)
    return headers
  }
}
