// The users of the scripted cloud. A refresh token works once, as in a real one.

import * as z from "zod/mini"
import { publicRoute, route } from "#desktop/local/http/route.ts"

export type Accounts = ReturnType<typeof createAccounts>
export type ScriptedSession = ReturnType<Accounts["session"]>

export interface SessionOptions {
  userID?: string
  /** The refresh token. Defaults to "r1", "r2" and so on. */
  refresh?: string
  /**
   * Zero or a negative number gives a session that has already expired.
   */
  secondsLeft?: number
  /** The user's name, in this session and in those that refreshing it returns. */
  name?: string
}

export function createAccounts() {
  const names: Record<string, string> = { "user-1": "林晓雯", "user-2": "周明远" }
  const accessTokens = new Map<string, { userID: string; expiresAt: number }>()
  // A used token stays in the map as "spent", so that a second use gets a different error from a
  // token that was never issued.
  const refreshTokens = new Map<string, { userID: string; name?: string } | "spent">()

  /** Creates a session that this cloud accepts. */
  function session({ userID = "user-1", refresh, secondsLeft = 3600, name }: SessionOptions = {}) {
    // Counts the access tokens issued so far. The serial is part of the token, so two sessions of
    // one user within the same second still differ. It also gives the default refresh tokens "r1"
    // and "r2".
    const serial = accessTokens.size + 1
    const expiresAt = Math.floor(Date.now() / 1000) + secondsLeft
    // Header and payload of a token in the JWT layout. The third part is the plain word
    // "scripted", not a signature.
    const parts = [{ alg: "none" }, { sub: userID, exp: expiresAt, serial }]
    const access = `${parts.map((part) => Buffer.from(JSON.stringify(part)).toString("base64url")).join(".")}.scripted`
    const refreshToken = refresh ?? `r${serial}`
    accessTokens.set(access, { userID, expiresAt })
    refreshTokens.set(refreshToken, { userID, ...(name && { name }) })
    return {
      access_token: access,
      token_type: "bearer",
      expires_in: secondsLeft,
      expires_at: expiresAt,
      refresh_token: refreshToken,
      user: {
        id: userID,
        email: `${userID}@example.test`,
        user_metadata: { email_verified: true, ...(name && { name }) }
      }
    }
  }

  // Returns undefined for unknown, expired and revoked tokens alike. Expiry is in seconds, hence
  // the division.
  function userOf(token: string) {
    const known = accessTokens.get(token)
    return known && known.expiresAt > Date.now() / 1000 ? known.userID : undefined
  }

  const routes = [
    publicRoute("POST", "/auth/v1/token", async ({ json }) => {
      const { refresh_token: token } = await json(z.object({ refresh_token: z.string() }))
      const owner = refreshTokens.get(token)
      if (!owner) return refusedRefresh("refresh_token_not_found")
      if (owner === "spent") return refusedRefresh("refresh_token_already_used")
      // Spends the token before issuing the next session, which keeps the user and name but gets
      // the default lifetime and a new refresh token.
      refreshTokens.set(token, "spent")
      return session(owner)
    }),
    route("GET", "/rest/v1/profiles", ({ userID = "", query }) =>
      query.get("id") === `eq.${userID}` && userID in names ? [{ name: names[userID] }] : []
    )
  ]

  return {
    session,
    userOf,
    names,
    routes,
    // Overwrites the entry instead of deleting it. `userOf` then sees it as expired, and the map
    // keeps its size, on which the serials depend.
    revoke: (access: string) => void accessTokens.set(access, { userID: "", expiresAt: 0 })
  }
}

export const refusedRefresh = (code: string) => Response.json({ error_code: code }, { status: 400 })
