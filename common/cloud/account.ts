// The cloud account that is signed in, and its balance.

export interface CloudIdentity {
  account: string
  userID: string
  backend: string
}

export type CloudErrorCode = "login" | "account-changed" | "locked" | "timeout" | "network" | "service"

/** In the format of the service. A figure that isn't a number in the response is null. */
export interface Usage {
  billing: {
    /** Set instead of all figures if the service can't provide them. */
    error?: string
    balance?: { coins?: number | null; vip_coins?: number | null }
    free_tokens_remaining?: number | null
  }
}
