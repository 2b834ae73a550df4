// Who is signed in at the cloud, and what the account has left to spend.

export interface CloudIdentity {
  account: string
  userID: string
  backend: string
}

export type CloudErrorCode = "login" | "account-changed" | "locked" | "timeout" | "network" | "service"

/** In the service's own words. A figure that it sent in another form than a number is null. */
export interface Usage {
  billing: {
    /** Set in place of all figures when the service can't tell them. */
    error?: string
    balance?: { coins?: number | null; vip_coins?: number | null }
    free_tokens_remaining?: number | null
  }
}
