// Runs operations for the signed-in account, and converts their errors to codes for the pages.

import type { DesktopAccount } from "#common/bridge/account.ts"
import type { DesktopFailure, DesktopFailureCode, DesktopResult } from "#common/bridge/result.ts"
import { isOpenElsewhere } from "#common/node/file-in-use.ts"
import { isDiskFullError } from "#common/node/full-disk.ts"
import { withinDeadline } from "#desktop/cloud/deadline.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { write } from "#desktop/shell/log/log.ts"
import type { AccountAdoption } from "#desktop/workbench/sign-in/adoption.ts"
import type { SignInSync } from "#desktop/workbench/sign-in/sync.ts"

export interface SignedIn {
  sync: Pick<SignInSync, "ensure">
  adoption: Pick<AccountAdoption, "current" | "generation">
}

export interface AccountRules {
  /** The account that the caller expects. */
  expected?: { userID: string; backend?: string }
  /** Uses the account of the last sync, if there is one, instead of confirming the sign-in. */
  withoutSync?: boolean
  /** The error code if the sign-in can't be confirmed. By default "login" or "timeout". */
  unconfirmed?: (error: unknown) => DesktopFailureCode
  /** The error code if the operation fails. By default `clientErrorCode`. */
  failed?: (error: unknown) => DesktopFailureCode
}

const CONFIRMATION_TIMEOUT_MS = 10_000
const CODES_BY_STATUS = new Map<number | undefined, DesktopFailureCode>([
  [404, "missing"],
  [426, "newer-data"],
  [501, "unavailable"],
  [507, "disk-full"]
])

/** Never rejects. Returns an error instead of the result if the account has changed meanwhile. */
export async function runAsAccount<Value>(
  runtime: SignedIn,
  work: (account: DesktopAccount) => Promise<Value>,
  { expected, withoutSync, unconfirmed = loginOrTimeout, failed = clientErrorCode }: AccountRules = {}
): Promise<DesktopResult<Value>> {
  const { adoption } = runtime
  let account: DesktopAccount | null
  try {
    account = (withoutSync && adoption.current()) || (await confirmAccount(runtime))
  } catch (error) {
    // Confirming writes a file. If the disk is full, the user is still signed in, so the code must not be "login".
    const code = clientErrorCode(error)
    return failure(code === "disk-full" ? code : unconfirmed(error), error)
  }
  if (!account) return failure("login")
  if (expected && !isSame(expected, account)) return failure("account-changed")

  const generation = adoption.generation()
  const result = await resultOf(() => work(account), failed)
  return adoption.generation() === generation ? result : failure("account-changed")
}

/**
 * Waits for the sync, with a time limit: switching accounts can take most of a minute, which is too long for a click.
 */
export async function confirmAccount({ sync }: Pick<SignedIn, "sync">) {
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(new QuorvelError("timeout", "连接超时")), CONFIRMATION_TIMEOUT_MS)
  return withinDeadline(sync.ensure(), controller.signal).finally(() => clearTimeout(timer))
}

export async function resultOf<Value>(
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
  if (isOpenElsewhere(error)) return "file-in-use"
  if (!(error instanceof QuorvelError)) return isDiskFullError(error) ? "disk-full" : "unavailable"
  return CODES_BY_STATUS.get(error.status) ?? error.code
}

/** Creates an error result, and logs the error, because the page gets only the code. */
export function failure(code: DesktopFailureCode, error?: unknown): DesktopFailure {
  if (error) write("network", "operation failed", { code, error }, "warn")
  return { ok: false, code }
}

const loginOrTimeout = (error: unknown) => (clientErrorCode(error) === "timeout" ? "timeout" : "login")

const isSame = (expected: NonNullable<AccountRules["expected"]>, { userID, backend }: DesktopAccount) =>
  expected.userID === userID && (expected.backend ?? backend) === backend
