// The sign-in service's session, as the desktop and the web products share it.

import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"
import { recordOf } from "#desktop/cloud/answer.ts"

export interface SharedSession extends JsonRecord {
  access_token: string
  refresh_token: string
}

/** Nothing unless the value holds both tokens. */
export function asSession(value: unknown): SharedSession | undefined {
  if (!isRecord(value)) return undefined
  const { access_token, refresh_token } = value
  return isFilled(access_token) && isFilled(refresh_token) ? { ...value, access_token, refresh_token } : undefined
}

/** `expiresAt` is in seconds since the epoch. */
export function sessionAccount(session: SharedSession) {
  const [user, claims] = [recordOf(session["user"]), claimsOf(session.access_token)]
  const userID = typeof user["id"] === "string" ? user["id"] : claims["sub"]
  if (!isFilled(userID)) throw new Error("Invalid session")
  return {
    userID,
    account: [user["email"], user["phone"], claims["email"], claims["phone"]].find(isFilled) ?? userID,
    expiresAt: expiryOf(session)
  }
}

export const expiryOf = (session: SharedSession) =>
  Number(session["expires_at"]) || Number(claimsOf(session.access_token)["exp"]) || 0

/** What fits into cookies: a user's record also holds all that her identity providers know of her. */
export function slimSession(session: SharedSession) {
  const { access_token, token_type, expires_in, expires_at, refresh_token, user } = session
  return {
    access_token,
    token_type: token_type ?? "bearer",
    expires_in,
    expires_at,
    refresh_token,
    user: isRecord(user) ? slimUser(user) : undefined
  }
}

function slimUser(user: JsonRecord) {
  const kept = (...names: string[]) => Object.fromEntries(names.map((name) => [name, user[name]]))
  const { email_verified, name } = recordOf(user["user_metadata"])
  return {
    ...kept("id", "aud", "role", "email", "email_confirmed_at", "phone", "confirmed_at", "last_sign_in_at"),
    app_metadata: user["app_metadata"],
    user_metadata: { email_verified: Boolean(email_verified), name: name || undefined },
    identities: [],
    ...kept("created_at", "updated_at", "is_anonymous")
  }
}

/** The signature is not checked: the services do that, and the claims only say whose folder to open. */
const claimsOf = (token: string) => recordOf(parseJson(Buffer.from(token.split(".")[1] ?? "", "base64url").toString()))

const isFilled = (value: unknown): value is string => typeof value === "string" && value !== ""
