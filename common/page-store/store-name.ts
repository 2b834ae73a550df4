// Names of the pages' stores. Each is also a file name, so paths and ids are hashed.

export const STORE_PREFIX = "kestrune."
export const GLOBAL_STORAGE = "kestrune.global.dat"
export const DEFAULT_STORAGE = "default.dat"
/** Not a file. Changes of unsent prompts are announced under this name. */
export const DRAFT_STORAGE = "drafts"

const KINDS = ["server", "workspace", "session", "window"] as const
type StoreKind = (typeof KINDS)[number]

/** `identity` distinguishes this store from others of its kind. */
export const storeName = (kind: StoreKind, ...identity: string[]) =>
  `${STORE_PREFIX}${kind}.${hash64(identity.join("\0"))}.dat`

/** Returns undefined for the two fixed stores and for all other files, which clean-up must not delete. */
export function storeKind(name: string) {
  const kind = /^kestrune\.([a-z]+)\.[0-9a-f]{16}\.dat$/.exec(name)?.[1]
  return KINDS.find((known) => known === kind)
}

export const isPageStoreName = (name: unknown): name is string =>
  typeof name === "string" && (name === GLOBAL_STORAGE || name === DEFAULT_STORAGE || storeKind(name) !== undefined)

/** 64-bit FNV-1a of the UTF-8 bytes. */
function hash64(text: string) {
  let hash = 0xcbf29ce484222325n
  for (const byte of new TextEncoder().encode(text)) hash = BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n)
  return hash.toString(16).padStart(16, "0")
}
