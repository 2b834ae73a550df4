const STATUSES = {
  invalid: 400,
  invalid_grant: 400,
  unauthorized: 401,
  forbidden: 403,
  not_found: 404,
  conflict: 409,
  too_large: 413,
  internal: 500,
  unavailable: 501
} as const

/** A refusal that a route means to give. Anything else that it throws is logged and answered as "internal". */
export class HttpError extends Error {
  readonly code: keyof typeof STATUSES

  constructor(code: keyof typeof STATUSES, message: string) {
    super(message)
    this.code = code
  }

  response() {
    return Response.json({ error: this.code, message: this.message }, { status: STATUSES[this.code] })
  }
}
