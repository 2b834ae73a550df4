// How a session is laid out in cookies. The web products read and write the same format.
//
//   NAME.REVISION.0 …   the pieces of the session's JSON
//   NAME.meta           which revision counts, how many pieces it has, and their hash
//   NAME or NAME.0 …    a second copy, for products that know no revisions

import { hash } from "node:crypto"
import { isRecord, parseJson } from "#common/json.ts"
import { asSession, type SharedSession, slimSession } from "#desktop/workbench/sign-in/session.ts"

export interface Cookie {
  name: string
  /** URL-encoded. */
  value: string
}

/** In UTF-16 units. */
const COOKIE_CHUNK_SIZE = 3000
const COOKIE_MAX_CHUNKS = 8
/** Browsers refuse a cookie of more than 4,096 bytes with its name, and one Chinese character is encoded in nine. */
const MAX_ENCODED_BYTES = 3900

export function readSharedSession(cookies: readonly Cookie[], name: string) {
  const jar = new Map(cookies.map((cookie) => [cookie.name, decodeCookie(cookie.value)]))
  const [versioned, legacy] = [versionedText(jar, name), legacyText(jar, name)].map((text) =>
    asSession(parseJson(text ?? ""))
  )
  const expiry = (session: SharedSession) => Number(session["expires_at"]) || 0
  return legacy && (!versioned || expiry(legacy) > expiry(versioned)) ? legacy : versioned
}

/** In the order of writing: a revision's pieces are in place before the meta cookie names it. */
export function sharedSessionCookies(session: SharedSession, name: string, revision: string, writtenAt: number) {
  const text = JSON.stringify(slimSession(session))
  const pieces = cut(text)
  if (pieces.length > COOKIE_MAX_CHUNKS) throw new Error("Session too large")
  const cookie = (name: string, value: string): Cookie => ({ name, value: encodeURIComponent(value) })
  return [
    ...pieces.map((piece, index) => cookie(`${name}.${revision}.${index}`, piece)),
    cookie(`${name}.meta`, JSON.stringify({ revision, writtenAt, chunks: pieces.length, hash: sessionHash(text) })),
    ...pieces.map((piece, index) => cookie(pieces.length === 1 ? name : `${name}.${index}`, piece))
  ]
}

/** Some writers don't encode. */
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

/** Up to the first one that is missing. */
function piecesOf(jar: ReadonlyMap<string, string>, prefix: string) {
  const pieces = Array.from({ length: COOKIE_MAX_CHUNKS }, (_, index) => jar.get(`${prefix}.${index}`))
  const missing = pieces.indexOf(undefined)
  return missing < 0 ? pieces : pieces.slice(0, missing)
}

/** Between code points: half an emoji can't be encoded. */
function cut(text: string) {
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
