// Decrypts .xls files that Excel opens without asking for a password: protecting the structure of a workbook encrypts it
// with a password that is the same everywhere.

import { md5 } from "#common/old-office/md5.ts"
import { viewOf } from "#common/old-office/view.ts"

const PASSWORD = "VelvetSweatshop"
const ENCRYPTION = 0x2f
/** A record that readers skip. */
const PADDING = 0x161
const SHEET = 0x85
const SHEET_PLACE_BYTES = 4
/** The beginning of a part, and the locks of a file that several users edit, are never encrypted. */
const PLAIN = new Set([0x809, ENCRYPTION, 0xe1, 0x138, 0x194, 0x195, 0x196])
const HEADER_BYTES = 4
/** Each block has a key of its own. */
const BLOCK_BYTES = 1024

/** Where the settings of the encryption are. Newer ones name the algorithms, after the length of their names. */
const SETTINGS = { method: 0, version: 2, oldSalt: 6, namesLength: 10, names: 14, keyBits: 30 }
const LENGTH_BYTES = 4
const [SALT_BYTES, VERIFIER_BYTES, HASH_BYTES] = [16, 16, 16]
/** An older key is the hash of so few bytes, because keys had to be weak for export. */
const ROOT_BYTES = 5

type Cipher = (bytes: Uint8Array, block: number) => Promise<Uint8Array>

/** Returns undefined if the file has another password, or none. */
export async function decryptWorkbook(stream: Uint8Array) {
  const records = [...recordsOf(stream)]
  const encryption = records.slice(0, 3).find(({ type }) => type === ENCRYPTION)
  const cipher = encryption && (await cipherOf(stream.subarray(encryption.start, encryption.end)))
  if (!cipher) return undefined
  const plain = new Uint8Array(stream.length)
  for (let at = 0; at < stream.length; at += BLOCK_BYTES)
    plain.set(await cipher(stream.subarray(at, at + BLOCK_BYTES), at / BLOCK_BYTES), at)
  for (const { type, start, end } of records) {
    // The place of a sheet in the file stays readable.
    const plainEnd = PLAIN.has(type) ? end : type === SHEET ? start + SHEET_PLACE_BYTES : start
    plain.set(stream.subarray(start - HEADER_BYTES, plainEnd), start - HEADER_BYTES)
  }
  new DataView(plain.buffer).setUint16(encryption.start - HEADER_BYTES, PADDING, true)
  return plain
}

function* recordsOf(stream: Uint8Array) {
  const view = viewOf(stream)
  for (let at = 0; at + HEADER_BYTES <= stream.length;) {
    const type = view.getUint16(at, true)
    const length = view.getUint16(at + 2, true)
    const start = at + HEADER_BYTES
    at = start + length
    yield { type, start, end: at }
  }
}

/** Reads the settings of the encryption, and checks the password. */
async function cipherOf(settings: Uint8Array): Promise<Cipher | undefined> {
  const view = viewOf(settings)
  // An older method only obscures the text.
  if (view.getUint16(SETTINGS.method, true) !== 1) return undefined
  const isNew = view.getUint16(SETTINGS.version, true) > 1
  // Newer settings also tell the lengths of the salt and of the hash.
  const saltAt = isNew ? SETTINGS.names + view.getUint32(SETTINGS.namesLength, true) + LENGTH_BYTES : SETTINGS.oldSalt
  const verifierAt = saltAt + SALT_BYTES
  const verifierEnd = verifierAt + VERIFIER_BYTES
  const salt = settings.subarray(saltAt, verifierAt)
  const verifier = settings.subarray(verifierAt, verifierEnd)
  const verifierHash = settings.subarray(isNew ? verifierEnd + LENGTH_BYTES : verifierEnd)

  const digest = isNew ? sha1 : async (bytes: Uint8Array) => md5(bytes)
  const root = isNew ? await sha1(joined(salt, utf16(PASSWORD))) : oldRoot(salt)
  const keyBytes = isNew ? view.getUint32(SETTINGS.keyBits, true) / 8 : HASH_BYTES
  const keyOf = async (block: number) => (await digest(joined(root, u32(block)))).subarray(0, keyBytes)
  const check = rc4(await keyOf(0), joined(verifier, verifierHash))
  const hash = await digest(check.subarray(0, VERIFIER_BYTES))
  if (!hash.every((byte, index) => byte === check[VERIFIER_BYTES + index])) return undefined
  return async (bytes, block) => rc4(await keyOf(block), bytes)
}

function oldRoot(salt: Uint8Array) {
  const short = md5(utf16(PASSWORD)).subarray(0, ROOT_BYTES)
  return md5(joined(...Array.from({ length: 16 }, () => joined(short, salt)))).subarray(0, ROOT_BYTES)
}

function rc4(key: Uint8Array, bytes: Uint8Array) {
  const state = Uint8Array.from({ length: 256 }, (_, index) => index)
  const swap = (one: number, other: number) => ([state[one], state[other]] = [state[other]!, state[one]!])
  for (let index = 0, other = 0; index < 256; index++) {
    other = (other + state[index]! + key[index % key.length]!) & 255
    swap(index, other)
  }
  let other = 0
  return bytes.map((byte, position) => {
    const index = (position + 1) & 255
    other = (other + state[index]!) & 255
    swap(index, other)
    return byte ^ state[(state[index]! + state[other]!) & 255]!
  })
}

const sha1 = async (bytes: Uint8Array<ArrayBuffer>) => new Uint8Array(await crypto.subtle.digest("SHA-1", bytes))

const utf16 = (text: string) => new Uint8Array(Uint16Array.from(text, (character) => character.charCodeAt(0)).buffer)

const u32 = (value: number) => new Uint8Array(Uint32Array.of(value).buffer)

const joined = (...parts: readonly Uint8Array[]) => Uint8Array.from(parts.flatMap((part) => [...part]))
