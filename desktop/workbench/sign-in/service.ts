// The requests to the sign-in service.

import { isRecord, parseJson } from "#common/json.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { accountBase, tokenURL } from "#desktop/cloud/settings.ts"
import { expiryOf, type SharedSession, toSession } from "#desktop/workbench/sign-in/session.ts"

export type SignInService = ReturnType<typeof createSignInService>

interface SignInServiceSettings {
  authURL?: string | undefined
  publicKey?: string | undefined
  send: QuorvelClient["send"]
}

const REFRESH_TIMEOUT_MS = 20_000
const PROFILE_TIMEOUT_MS = 10_000
/** Only these errors sign the user out. All others may be temporary. */
const LOST_SESSION_CODES: readonly unknown[] = [
  "refresh_token_not_found",
  "refresh_token_already_used",
  "session_not_found",
  "session_expired",
  "invalid_grant"
]

export function createSignInService({ authURL, publicKey, send }: SignInServiceSettings) {
  return {
    /** Refreshes the session. The token is then invalid. Returns undefined if the session has ended. */
    async refresh(refresh_token: string): Promise<SharedSession | undefined> {
      if (!authURL || !publicKey) throw new Error("Auth refresh is not configured")
      const headers = { apikey: publicKey, "Content-Type": "application/json" }
      const body = JSON.stringify({ refresh_token })
      const response = await send(tokenURL(authURL), { method: "POST", headers, body }, REFRESH_TIMEOUT_MS)
      // `response.json()` would throw an error that quotes the text, and so the tokens.
      const answer = parseJson(await response.text())
      if (!response.ok) {
        if (LOST_SESSION_CODES.includes(failureCode(answer))) return undefined
        throw new Error("Auth refresh unavailable")
      }
      const session = toSession(answer)
      if (!session) throw new Error("Invalid refresh")
      return { ...session, expires_at: expiryOf(session) }
    },

    /** Returns undefined if no sign-in service is configured. */
    async profileName(userID: string, accessToken: string) {
      if (!authURL || !publicKey) return undefined
      const url = `${accountBase(authURL)}/rest/v1/profiles?select=name&id=eq.${encodeURIComponent(userID)}`
      const headers = { apikey: publicKey, Authorization: `Bearer ${accessToken}` }
      const response = await send(url, { headers }, PROFILE_TIMEOUT_MS)
      const rows = parseJson(await response.text())
      if (!response.ok || !Array.isArray(rows)) throw new Error(`No profile in the answer (HTTP ${response.status})`)
      const [row]: unknown[] = rows
      return isRecord(row) && typeof row["name"] === "string" ? row["name"].trim() : ""
    }
  }
}

function failureCode(answer: unknown) {
  if (!isRecord(answer)) return undefined
  return typeof answer["error_code"] === "string" ? answer["error_code"] : answer["error"]
}
