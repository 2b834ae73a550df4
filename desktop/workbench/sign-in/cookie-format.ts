// The format of a session in cookies, which the web products use too.
//
//   NAME.REVISION.0 …   the pieces of the session's JSON
//   NAME.meta           the current revision, the number of its pieces, and their hash
//   NAME or NAME.0 …    a second copy, for products that don't support revisions

import { hash } from "node:crypto"
import { isRecord, parseJson } from "#common/json.ts"
import { type SharedSession, slimSession, toSession } from "#desktop/workbench/sign-in/session.ts"

export interface Cookie {
  name: string
  /** URL-encoded. */
  value: string
}

/** The maximum length of a piece, in UTF-16 code units. */
const COOKIE_CHUNK_SIZE = 3000
const COOKIE_MAX_CHUNKS = 8
/** Browsers allow 4,096 bytes for a cookie with its name. A Chinese character takes nine bytes when it is encoded. */
const MAX_ENCODED_BYTES = 3900

export function readSharedSession(cookies: readonly Cookie[], name: string) {
  const jar = new Map(cookies.map((cookie) => [cookie.name, decodeCookie(cookie.value)]))
  const [versioned, legacy] = [versionedText(jar, name), legacyText(jar, name)].map((text) =>
    toSession(parseJson(text ?? ""))
  )
  const expiry = (session: SharedSession) => Number(session["expires_at"]) || 0
  return legacy && (!versioned || expiry(legacy) > expiry(versioned)) ? legacy : versioned
}

/** Returns the cookies in the order in which they must be written: the pieces of a revision before its meta cookie. */
export function sharedSessionCookies(session: SharedSession, name: string, revision: string, writtenAt: number) {
  const text = JSON.stringify(slimSession(session))
  const pieces = splitIntoPieces(text)
  if (pieces.length > COOKIE_MAX_CHUNKS) throw new Error("Session too large")
  const cookie = (name: string, value: string): Cookie => ({ name, value: encodeURIComponent(value) })
  return [
    ...pieces.map((piece, index) => cookie(`${name}.${revision}.${index}`, piece)),
    cookie(`${name}.meta`, JSON.stringify({ revision, writtenAt, chunks: pieces.length, hash: sessionHash(text) })),
    ...pieces.map((piece, index) => cookie(pieces.length === 1 ? name : `${name}.${index}`, piece))
  ]
}

/** Returns the value unchanged if it can't be decoded, because some products don't encode cookies. */
export function decodeCookie(value: string) {
  try {
    return decodeURIComponent(value)
  } catch {
    return value
  }
}

function versionedText(jar: ReadonlyMap<string, string>, name: string) {
  const meta = parseJson(jar.get(`${name}.meta`) ?? "")
  if (!isRecord(meta) || typeof meta["revision"] !== "string") return undefined
  const pieces = piecesOf(jar, `${name}.${meta["revision"]}`)
  const count = meta["chunks"]
  if (typeof count !== "number" || !Number.isInteger(count) || count < 1 || count > pieces.length) return undefined
  const text = pieces.slice(0, count).join("")
  return sessionHash(text) === meta["hash"] ? text : undefined
}

const legacyText = (jar: ReadonlyMap<string, string>, name: string) => jar.get(name) ?? piecesOf(jar, name).join("")

/** Returns the pieces up to the first missing one. */
function piecesOf(jar: ReadonlyMap<string, string>, prefix: string) {
  const pieces = Array.from({ length: COOKIE_MAX_CHUNKS }, (_, index) => jar.get(`${prefix}.${index}`))
  const missing = pieces.indexOf(undefined)
  return missing < 0 ? pieces : pieces.slice(0, missing)
}

/** Splits a text between code points, because half a surrogate pair can't be encoded. */
function splitIntoPieces(text: string) {
  const pieces: string[] = []
  let [piece, bytes] = ["", 0]
  for (const character of text) {
    const size = encodeURIComponent(character).length
    if (piece.length + character.length > COOKIE_CHUNK_SIZE || bytes + size > MAX_ENCODED_BYTES) {
      pieces.push(piece)
      piece = ""
      bytes = 0
    }
    piece += character
    bytes += size
  }
  return [...pieces, piece]
}

const sessionHash = (text: string) => hash("sha256", text)
