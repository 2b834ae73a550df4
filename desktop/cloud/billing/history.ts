// The account's coin bookings, merged from the two ledgers that hold them.

import type { CoinBooking, CoinHistory, CoinLedger } from "#common/cloud/coins.ts"
import { isRecord, optionalText, recordOf } from "#common/json.ts"
import { isPositiveInteger, recordsOf, uniqueBy } from "#desktop/cloud/answer.ts"
import { ACCOUNT_CHANGED } from "#desktop/cloud/billing/audit.ts"
import { ecosystem } from "#desktop/cloud/capability/call.ts"
import { runAsOneUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

/**
 * The account's ledger is asked three times, once without a source. Its answers may overlap, and
 * mergeCoinHistory removes the repeats.
 */
const QUERIES: readonly { ledger: CoinLedger; source?: string }[] = [
  { ledger: "account" },
  { ledger: "account", source: "Quorvel智能" },
  { ledger: "account", source: "Lambrek" },
  { ledger: "orrinford", source: "Orrinford" }
]
const DEFAULT_SOURCE = { account: "Quorvel账户", orrinford: "Orrinford" }
const MAX_PAGE = 20
const MAX_PAGE_SIZE = 50

/**
 * The page and its size apply to each query separately, so the merged list can be longer than
 * pageSize.
 */
export async function coinHistory(cloud: Cloud, page = 1, pageSize = 30): Promise<CoinHistory> {
  if (!isPositiveInteger(page) || page > MAX_PAGE || !isPositiveInteger(pageSize) || pageSize > MAX_PAGE_SIZE)
    throw new Error("账单页码无效")
  const answers = await runAsOneUser(cloud, ACCOUNT_CHANGED, (userID) =>
    Promise.allSettled(
      QUERIES.map(async ({ ledger, source }) => {
        const parameters = { page, page_size: pageSize, source }
        return coinHistoryItems(await ecosystem(cloud, `${ledger}.coin_history`, parameters, { userID }), ledger)
      })
    )
  )
  // The settled answers keep the order of QUERIES, so the index tells the ledger even of a failed
  // query.
  const results = answers.map((answer, index) => ({ ...answer, ledger: QUERIES[index]!.ledger }))
  const failures = results.flatMap((result) => (result.status === "rejected" ? [result.reason] : []))
  // If nothing could be read, an empty list would look like an account without bookings, hence the
  // error.
  if (failures.length === QUERIES.length) throw new Error("账单暂时无法读取，请稍后重试", { cause: failures[0] })
  for (const failure of failures) console.warn(`Could not read a coin ledger: ${failure}`)

  const resultsOf = (ledger: CoinLedger) => results.filter((result) => result.ledger === ledger)
  // One failed query of the three is enough to mark the account's ledger as not fully read, though
  // the items of the other two are still listed.
  const isWhole = (ledger: CoinLedger) => resultsOf(ledger).every(({ status }) => status === "fulfilled")
  const itemsOf = (ledger: CoinLedger) => resultsOf(ledger).flatMap((result) => ("value" in result ? result.value : []))
  return {
    page,
    sources: { account: isWhole("account"), orrinford: isWhole("orrinford") },
    items: mergeCoinHistory(itemsOf("account"), itemsOf("orrinford"))
  }
}

/**
 * Accepts the list either under "data" or at the top level. Rows without a usable time or amount
 * are left out.
 */
function coinHistoryItems(answer: unknown, ledger: CoinLedger): CoinBooking[] {
  const { data, items } = recordOf(answer)
  return recordsOf(isRecord(data) ? data["items"] : items).flatMap((row) => {
    const { created_at: createdAt, coins_change: change } = row
    // An unparseable time would give NaN in the sort of mergeCoinHistory and make the order
    // unreliable.
    if (typeof createdAt !== "string" || Number.isNaN(Date.parse(createdAt))) return []
    if (typeof change !== "string" && typeof change !== "number") return []
    return {
      id: String(row["id"] ?? ""),
      ledger,
      source: optionalText(row["source"])?.trim().slice(0, 60) || DEFAULT_SOURCE[ledger],
      action: optionalText(row["action_type"])?.slice(0, 100) ?? "",
      description: optionalText(row["description"])?.slice(0, 300) ?? "",
      change: String(change),
      createdAt
    }
  })
}

/** Merges the ledgers, newest first. A booking that is in both is taken from the account's ledger. */
const mergeCoinHistory = (account: readonly CoinBooking[], review: readonly CoinBooking[]) =>
  uniqueBy([...review, ...account], bookingKey).sort((one, other) => timeOf(other) - timeOf(one))

/** Identifies a booking in both ledgers, which format the same time and amount differently. */
function bookingKey(booking: CoinBooking) {
  const { id, source, action, description, change } = booking
  // Only amounts with a decimal point are shortened: "-20.00" becomes "-20", but "20" must not
  // become "2". The ledger is not part of the key, or the two copies of a booking would never
  // match.
  const amount = /^-?\d+\.\d+$/.test(change) ? change.replace(/\.?0*$/, "") : change
  return [id, source, action, description, timeOf(booking), amount].join("\0")
}

const timeOf = ({ createdAt }: CoinBooking) => Date.parse(createdAt)
