class SessionNotFoundError extends Error {
  override readonly name = "SessionNotFoundError"
  readonly sessionID: string

  constructor(sessionID: string) {
    super(`Session not found: ${sessionID}`)
    this.sessionID = sessionID
  }
}

export const sessionNotFoundError = (sessionID: string): Error => new SessionNotFoundError(sessionID)

/** True only for this very session: a missing parent, or the session shown before, is another matter. */
export const isSessionNotFoundError = (failure: unknown, sessionID: string) =>
  failure instanceof SessionNotFoundError && failure.sessionID === sessionID
