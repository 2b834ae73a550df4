/** The answer of a product operation. No message travels with a failure; a rejected call counts as "unavailable". */
export type DesktopResult<Value, More = unknown> = ({ ok: true; value: Value } & More) | DesktopFailure

export interface DesktopFailure {
  ok: false
  code: DesktopFailureCode
}

export type DesktopFailureCode =
  /** Nobody is signed in, or the sign-in could not be confirmed. */
  | "login"
  /** The operation was meant for another account than the one that is signed in now. */
  | "account-changed"
  /** Another process held the saved session for too long. */
  | "locked"
  | "timeout"
  | "network"
  /** The service answered with a failure. */
  | "service"
  /** The service has no room to store it. With local services that is her own disk. */
  | "disk-full"
  /** Refused arguments, a missing setting, a busy operation, or a failure that is not told apart. */
  | "unavailable"
  /** Deleted, or in the trash. */
  | "missing"
  // Only operations on writing documents give these.
  | "conflict"
  | "permission"
  | "invalid"
  | "superseded"
