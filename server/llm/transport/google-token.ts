// Vertex AI requires access tokens in place of keys. Google's library finds the account and refreshes the token.

import { Effect } from "effect"
import type { GoogleAuthOptions } from "google-auth-library"
import { errorText } from "#server/llm/error.ts"
import { MissingCredentialError } from "#server/llm/transport/auth.ts"

const scopes = ["https://www.googleapis.com/auth/cloud-platform"]

/**
 * Returns an effect that gives a valid token at each run. Without options, it uses the account that this computer is
 * signed in to.
 */
export function googleAccount(options: GoogleAuthOptions = {}) {
  const createAccount = async () => new (await import("google-auth-library")).GoogleAuth({ scopes, ...options })
  let account: ReturnType<typeof createAccount> | undefined
  const load = async () => {
    const token = await (await (account ??= createAccount())).getAccessToken()
    if (!token) throw new Error("The account has none")
    return token
  }
  return Effect.tryPromise({
    try: load,
    // Only the message is kept: the library's errors contain the whole request with the account's secret.
    catch: (error) => new MissingCredentialError({ message: `No Google access token: ${errorText(error)}` })
  })
}
