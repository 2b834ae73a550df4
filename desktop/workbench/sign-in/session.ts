// The session of the sign-in service, which the desktop and the web products share.

import { isRecord, type JsonRecord, parseJson, recordOf } from "#common/json.ts"

export interface SharedSession extends JsonRecord {
  access_token: string
  refresh_token: string
}

/** Returns undefined unless the value has both tokens. */
export function toSession(value: unknown): SharedSession | undefined {
  if (!isRecord(value)) return undefined
  const { access_token, refresh_token } = value
  return isFilled(access_token) && isFilled(refresh_token) ? { ...value, access_token, refresh_token } : undefined
}

/** `expiresAt` is in seconds since the epoch. */
export function sessionAccount(session: SharedSession) {
  const user = recordOf(session["user"])
  const claims = claimsOf(session.access_token)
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

/** Removes unused properties, because the full user record is too large for cookies. */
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
  const pick = (...names: string[]) => Object.fromEntries(names.map((name) => [name, user[name]]))
  const { email_verified, name } = recordOf(user["user_metadata"])
  return {
    ...pick("id", "aud", "role", "email", "email_confirmed_at", "phone", "confirmed_at", "last_sign_in_at"),
    app_metadata: user["app_metadata"],
    user_metadata: { email_verified: Boolean(email_verified), name: name || undefined },
    identities: [],
    ...pick("created_at", "updated_at", "is_anonymous")
  }
}

/** The signature isn't verified, because the claims are used only to choose the user's folder. Services verify it. */
const claimsOf = (token: string) => recordOf(parseJson(Buffer.from(token.split(".")[1] ?? "", "base64url").toString()))

const isFilled = (value: unknown): value is string => typeof value === "string" && value !== ""
