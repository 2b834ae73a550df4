// The cost of a conversation and of each of its turns.

import { createHash } from "node:crypto"
import { BILLING_LIMITS, type BillingTurn, type SessionBill } from "#common/cloud/billing.ts"
import type { JsonRecord } from "#common/json.ts"
import { ACCOUNT_CHANGED, billingAudit } from "#desktop/cloud/billing/audit.ts"
import { billingEntries, billingTotal } from "#desktop/cloud/billing/total.ts"
import { runAsOneUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

const URL_NAMESPACE = Buffer.from("6ba7b8119dad11d180b400c04fd430c8", "hex")
/** The bytes of a UUID whose highest bits are its version and its variant. */
const VERSION_BYTE = 6
const VARIANT_BYTE = 8

export function sessionBilling(cloud: Cloud, gateway: string, sessionID: string, turns: readonly BillingTurn[] = []) {
  return runAsOneUser(cloud, ACCOUNT_CHANGED, async (userID): Promise<SessionBill> => {
    const { calls, products, truncated, products_not_expanded } = await billingAudit(cloud, gateway, sessionID)
    const isLimited = truncated || products_not_expanded > 0 || mayMissSome(turns, products)
    // A task that no turn claims may belong to any of them, so every turn's sum may be too low.
    const hasStray = products.some((task) => !task["message_id"] && !turns.some((turn) => owns(turn, task)))
    const callsByRun = Map.groupBy(calls, (call) => call["run_id"])
    const totalOf = (turn: BillingTurn) => {
      const tasks = products.filter((task) => owns(turn, task))
      return billingTotal(callsByRun.get(runID(userID, sessionID, turn.id)) ?? [], tasks, isLimited || hasStray)
    }
    return {
      sessionID,
      total: billingTotal(calls, products, isLimited),
      entries: billingEntries(calls, products),
      turns: Object.fromEntries(turns.map((turn) => [turn.id, totalOf(turn)]))
    }
  })
}

/**
 * Returns the version 5 UUID under which the gateway files a turn's calls. The gateway hashes JSON with a space after
 * each comma.
 */
export function runID(userID: string, sessionID: string, turnID: string) {
  const name = `[${[userID, sessionID, turnID].map((id) => JSON.stringify(id)).join(", ")}]`
  const bytes = createHash("sha1").update(URL_NAMESPACE).update(name).digest()
  bytes.writeUInt8((bytes.readUInt8(VERSION_BYTE) & 0x0f) | 0x50, VERSION_BYTE)
  bytes.writeUInt8((bytes.readUInt8(VARIANT_BYTE) & 0x3f) | 0x80, VARIANT_BYTE)
  return bytes.toString("hex", 0, 16).replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-")
}

function mayMissSome(turns: readonly BillingTurn[], tasks: readonly JsonRecord[]) {
  const audited = new Set(tasks.map((task) => task["task_id"]))
  const isShort = ({ taskIDs, messageIDs = [] }: BillingTurn) =>
    messageIDs.length >= BILLING_LIMITS.messages ||
    taskIDs.length >= BILLING_LIMITS.tasks ||
    taskIDs.some((id) => !audited.has(id))
  return turns.length >= BILLING_LIMITS.turns || turns.some(isShort)
}

const owns = ({ taskIDs, messageIDs = [] }: BillingTurn, { message_id, task_id }: JsonRecord) =>
  message_id ? messageIDs.some((id) => id === message_id) : taskIDs.some((id) => id === task_id)
