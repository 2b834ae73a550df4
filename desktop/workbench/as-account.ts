// The frame around every operation that runs in the name of the signed-in account.

import type { DesktopAccount } from "#common/bridge/account.ts"
import type { DesktopFailure, DesktopFailureCode, DesktopResult } from "#common/bridge/result.ts"
import { withinDeadline } from "#desktop/cloud/deadline.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { errorCode } from "#desktop/cloud/private-file.ts"
import { write } from "#desktop/shell/log/log.ts"
import type { AccountAdoption } from "#desktop/workbench/sign-in/adoption.ts"
import type { SignInSync } from "#desktop/workbench/sign-in/sync.ts"

export interface SignedIn {
  sync: Pick<SignInSync, "ensure">
  adoption: Pick<AccountAdoption, "current" | "generation">
}

export interface AccountRules {
  /** Whom the caller believes to be signed in. */
  expected?: { userID: string; backend?: string }
  /** Goes by the account that the last sync has found, if there is one. */
  withoutSync?: boolean
  /** For a sign-in that can't be confirmed. By default "login", or "timeout". */
  unconfirmed?: (error: unknown) => DesktopFailureCode
  /** For a failure of the work. By default `clientErrorCode`. */
  failed?: (error: unknown) => DesktopFailureCode
}

const CONFIRMATION_LIMIT_MS = 10_000
const CODES_BY_STATUS = new Map<number | undefined, DesktopFailureCode>([
  [404, "missing"],
  [501, "unavailable"],
  [507, "disk-full"]
])
const FULL = new Set<unknown>(["ENOSPC", "EDQUOT"])

/** Never rejects. What the work has found is dropped when the account has changed meanwhile. */
export async function asAccount<Value>(
  runtime: SignedIn,
  work: (account: DesktopAccount) => Promise<Value>,
  { expected, withoutSync, unconfirmed = loginOrTimeout, failed = clientErrorCode }: AccountRules = {}
): Promise<DesktopResult<Value>> {
  const { adoption } = runtime
  let account: DesktopAccount | null
  try {
    account = (withoutSync && adoption.current()) || (await confirmAccount(runtime))
  } catch (error) {
    // It needs a file of its own, and without room for that she is still signed in.
    const code = clientErrorCode(error)
    return failure(code === "disk-full" ? code : unconfirmed(error), error)
  }
  if (!account) return failure("login")
  if (expected && !isSame(expected, account)) return failure("account-changed")

  const generation = adoption.generation()
  const result = await attempt(() => work(account), failed)
  return adoption.generation() === generation ? result : failure("account-changed")
}

/** A sync may be switching accounts, which can take most of a minute. A click does not wait that long. */
export async function confirmAccount({ sync }: Pick<SignedIn, "sync">) {
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(new QuorvelError("timeout", "连接超时")), CONFIRMATION_LIMIT_MS)
  return withinDeadline(sync.ensure(), limit.signal).finally(() => clearTimeout(timer))
}

export async function attempt<Value>(
  work: () => Promise<Value>,
  code = clientErrorCode
): Promise<DesktopResult<Value>> {
  try {
    return { ok: true, value: await work() }
  } catch (error) {
    return failure(code(error), error)
  }
}

export function clientErrorCode(error: unknown): DesktopFailureCode {
  if (!(error instanceof QuorvelError)) return FULL.has(errorCode(error)) ? "disk-full" : "unavailable"
  return CODES_BY_STATUS.get(error.status) ?? error.code
}

/** Only the code reaches the page, so the reason goes to the log. */
export function failure(code: DesktopFailureCode, error?: unknown): DesktopFailure {
  if (error) write("network", "operation failed", { code, error }, "warn")
  return { ok: false, code }
}

const loginOrTimeout = (error: unknown) => (clientErrorCode(error) === "timeout" ? "timeout" : "login")

const isSame = (expected: NonNullable<AccountRules["expected"]>, { userID, backend }: DesktopAccount) =>
  expected.userID === userID && (expected.backend ?? backend) === backend
