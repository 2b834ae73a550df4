/*
 * Asks the backend for the account's token usage and reduces the answer to a billing object that
 * holds either an error text or the figures.
 */
import type { Usage } from "#common/cloud/account.ts"
import { optionalText, recordOf, withoutAbsent } from "#common/json.ts"
import { request } from "#desktop/cloud/request/request.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

/** Returns the account's coin balance and its remaining free tokens. */
export async function usage(cloud: Cloud, userID?: string, signal?: AbortSignal): Promise<Usage> {
  const answer = recordOf(await request(cloud, "GET", "/writing/me/usage/tokens", { userID, signal }))
  // The billing record may sit at the top level or under "data"; the second place counts only if
  // the first is null or undefined.
  const { error, balance, free_tokens_remaining } = recordOf(answer["billing"] ?? recordOf(answer["data"])["billing"])
  if (error) return { billing: { error: optionalText(error) ?? "unavailable" } }
  const { coins, vip_coins } = recordOf(balance)
  return {
    billing: withoutAbsent({
      balance: withoutAbsent({ coins: numberOrNull(coins), vip_coins: numberOrNull(vip_coins) }),
      free_tokens_remaining: numberOrNull(free_tokens_remaining)
    })
  }
}

/**
 * A missing field stays undefined, while any other value that isn't a number, such as "12",
 * becomes null.
 */
const numberOrNull = (value: unknown) => (value === undefined || typeof value === "number" ? value : null)
