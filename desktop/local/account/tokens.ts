// The one local user's tokens. Nothing is stored: a token is good when this installation's key has signed it.

import { randomUUID } from "node:crypto"
import { isRecord, parseJson } from "#common/json.ts"
import type { Key } from "#desktop/local/storage/key.ts"

export type Tokens = ReturnType<typeof createTokens>
export type LocalSession = ReturnType<Tokens["issue"]>

/** Never to be changed: with the backend's name it keys the folder of her conversations. */
const LOCAL_USER_ID = "00000000-0000-4000-8000-000000000001"

const LIFETIME_SECONDS = 7 * 24 * 60 * 60

export function createTokens(key: Key) {
  const signed = (purpose: string, content: string) => `${content}.${key.sign(purpose, content)}`

  function contentOf(purpose: string, token: string) {
    const [, content = "", signature = ""] = /^(.*)\.([^.]*)$/.exec(token) ?? []
    return key.verify(purpose, content, signature) ? content : undefined
  }

  /** A session in the form of the hosted sign-in service. */
  function issue() {
    const expiresAt = Math.floor(Date.now() / 1000) + LIFETIME_SECONDS
    const parts = [
      { alg: "HS256", typ: "JWT" },
      { sub: LOCAL_USER_ID, exp: expiresAt }
    ].map((part) => Buffer.from(JSON.stringify(part)).toString("base64url"))
    return {
      access_token: signed("access", parts.join(".")),
      token_type: "bearer",
      expires_in: LIFETIME_SECONDS,
      expires_at: expiresAt,
      refresh_token: signed("refresh", randomUUID()),
      user: { id: LOCAL_USER_ID }
    }
  }

  return {
    issue,
    /** A refresh token is not spent: a crash between the answer and its saving must not sign her out. */
    refresh: (token: string) => (contentOf("refresh", token) === undefined ? undefined : issue()),
    /** Whose access token this is, unless it is forged or has expired. */
    userOf(token: string) {
      const [, payload = ""] = contentOf("access", token)?.split(".") ?? []
      const claims = parseJson(Buffer.from(payload, "base64url").toString())
      const isCurrent = isRecord(claims) && Number(claims["exp"]) > Date.now() / 1000
      return isCurrent ? LOCAL_USER_ID : undefined
    }
  }
}
