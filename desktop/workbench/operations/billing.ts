// The balance and the costs of the account.

import type { AccountScope } from "#common/bridge/account.ts"
import { BILLING_LIMITS, type BillingTurn } from "#common/cloud/billing.ts"
import { isRecord } from "#common/json.ts"
import { failure, runAsAccount } from "#desktop/workbench/run-as-account.ts"
import type { DesktopRuntime } from "#desktop/workbench/runtime.ts"

const failed = () => "unavailable" as const

/**
 * The user comes from the caller's scope, and runAsAccount gets the same scope as the expected
 * account.
 */
export const usage = (runtime: DesktopRuntime, { userID, backend }: AccountScope) =>
  runAsAccount(runtime, () => runtime.client.usage(userID), { expected: { userID, backend }, withoutSync: true })

/**
 * The local services have no history, so the request ends before an account is confirmed.
 */
export async function billingHistory(runtime: DesktopRuntime, page: number) {
  if (runtime.local) return failure("unavailable")
  return runAsAccount(runtime, () => runtime.client.coinHistory(page), { failed })
}

/**
 * Needs a gateway in the configuration. The arguments are checked first, so malformed ones never
 * reach the client.
 */
export async function sessionBilling(runtime: DesktopRuntime, sessionID: string, turns: readonly BillingTurn[] = []) {
  const { gateway } = runtime.client.config
  if (!gateway || !isBillingRequest(sessionID, turns)) return failure("unavailable")
  return runAsAccount(runtime, () => runtime.client.sessionBilling(gateway, sessionID, turns), { failed })
}

export const isBillingRequest = (sessionID: unknown, turns: unknown) =>
  isID(sessionID) && isListOf(turns, BILLING_LIMITS.turns, isTurn)

/**
 * `messageIDs` may be missing or null and then counts as an empty list. `taskIDs` is required.
 */
const isTurn = (turn: unknown) =>
  isRecord(turn) &&
  isID(turn["id"]) &&
  isListOf(turn["taskIDs"], BILLING_LIMITS.tasks, isID) &&
  isListOf(turn["messageIDs"] ?? [], BILLING_LIMITS.messages, isID)

/**
 * Neither dots nor slashes are allowed, so "../usage" can't act as a path.
 */
const isID = (value: unknown) => typeof value === "string" && /^[\w-]{1,128}$/.test(value)

/**
 * The length is compared first, so an overlong list is refused without looking at its items.
 */
const isListOf = (value: unknown, maxLength: number, fits: (item: unknown) => boolean) =>
  Array.isArray(value) && value.length <= maxLength && value.every(fits)
