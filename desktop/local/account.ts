// The account of the one local user. Tokens are not stored: they are valid if this installation's key has signed them.

import { randomUUID } from "node:crypto"
import { userInfo } from "node:os"
import * as z from "zod/mini"
import { isRecord, parseJson } from "#common/json.ts"
import { shanghaiDate } from "#desktop/cloud/shanghai-date.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { publicRoute, route } from "#desktop/local/http/route.ts"
import type { Key } from "#desktop/local/storage/key.ts"

type Tokens = ReturnType<typeof createTokens>
export type LocalSession = ReturnType<Tokens["issue"]>

/** Must never change: the folder of the user's conversations is named by this id and the backend's name. */
const LOCAL_USER_ID = "00000000-0000-4000-8000-000000000001"

const LIFETIME_SECONDS = 7 * 24 * 60 * 60

export function createTokens(key: Key) {
  const sign = (purpose: string, content: string) => `${content}.${key.sign(purpose, content)}`

  function contentOf(purpose: string, token: string) {
    const [, content = "", signature = ""] = /^(.*)\.([^.]*)$/.exec(token) ?? []
    return key.verify(purpose, content, signature) ? content : undefined
  }

  /** Returns a new session, in the format of the hosted sign-in service. */
  function issue() {
    const expiresAt = Math.floor(Date.now() / 1000) + LIFETIME_SECONDS
    const parts = [
      { alg: "HS256", typ: "JWT" },
      { sub: LOCAL_USER_ID, exp: expiresAt }
    ].map((part) => Buffer.from(JSON.stringify(part)).toString("base64url"))
    return {
      access_token: sign("access", parts.join(".")),
      token_type: "bearer",
      expires_in: LIFETIME_SECONDS,
      expires_at: expiresAt,
      refresh_token: sign("refresh", randomUUID()),
      user: { id: LOCAL_USER_ID }
    }
  }

  return {
    issue,
    /**
     * Returns a new session, or undefined for an invalid token. Refresh tokens can be used again: otherwise a crash
     * before the client has saved the new one would sign the user out.
     */
    refresh: (token: string) => (contentOf("refresh", token) === undefined ? undefined : issue()),
    /** Returns the user's id, or undefined if the access token is invalid or has expired. */
    userOf(token: string) {
      const [, payload = ""] = contentOf("access", token)?.split(".") ?? []
      const claims = parseJson(Buffer.from(payload, "base64url").toString())
      const isCurrent = isRecord(claims) && Number(claims["exp"]) > Date.now() / 1000
      return isCurrent ? LOCAL_USER_ID : undefined
    }
  }
}

const Refresh = z.object({ refresh_token: z.string() })
const Activity = z.object({ observed_at: z.iso.datetime() })

export const accountRoutes = ({ tokens }: { tokens: Tokens }) => [
  publicRoute("POST", "/auth/v1/token", async ({ query, json }) => {
    if (query.get("grant_type") !== "refresh_token") throw new HttpError("invalid", "Unsupported grant type")
    const session = tokens.refresh((await json(Refresh)).refresh_token)
    if (!session) throw new HttpError("invalid_grant", "Invalid refresh token")
    return session
  }),
  route("GET", "/rest/v1/profiles", () => [{ name: systemUserName() }]),
  // Activity is not stored locally. The answer is the one of a cloud.
  route("POST", "/desktop/activity", async ({ json }) => ({
    activity_date: shanghaiDate(Date.parse((await json(Activity)).observed_at))
  }))
]

function systemUserName() {
  try {
    return userInfo().username
  } catch (error) {
    // For example in a container, where the process runs under a user id without an account.
    console.warn(`The system has no name for this user: ${String(error)}`)
    return ""
  }
}
