class SessionNotFoundError extends Error {
  override readonly name = "SessionNotFoundError"
  readonly sessionID: string

  constructor(sessionID: string) {
    super(`Session not found: ${sessionID}`)
    this.sessionID = sessionID
  }
}

export const sessionNotFoundError = (sessionID: string): Error => new SessionNotFoundError(sessionID)

/** Returns false if another session is missing, such as the parent or the previously shown one. */
export const isSessionNotFoundError = (failure: unknown, sessionID: string) =>
  failure instanceof SessionNotFoundError && failure.sessionID === sessionID
