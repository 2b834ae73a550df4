// Generates identifiers that sort by their time of creation. The server and the pages use the same format.

/** The prefixes of identifiers, by the type of the object. */
export const prefixes = {
  job: "job",
  event: "evt",
  session: "ses",
  message: "msg",
  permission: "per",
  question: "que",
  part: "prt",
  pty: "pty",
  tool: "tool",
  workspace: "wrk",
  attempt: "con",
  credential: "crd"
} as const

type IdentifierKind = keyof typeof prefixes
type IdentifierOrder = "ascending" | "descending"

const alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"
const allBits = (1n << 48n) - 1n
/** The last three digits of the time count the identifiers of a millisecond. */
const countsPerMs = 4096n

let lastTimestamp = 0
let counter = 0

/** Returns the 26 characters after the prefix: 12 hexadecimal digits of time and counter, and a random tail. */
export function generateIDSuffix(descending: boolean, timestamp = Date.now()) {
  if (timestamp !== lastTimestamp) {
    lastTimestamp = timestamp
    counter = 0
  }
  counter += 1
  const value = (BigInt(timestamp) * countsPerMs + BigInt(counter)) & allBits
  const time = (descending ? value ^ allBits : value).toString(16).padStart(12, "0")
  let tail = ""
  for (const byte of randomBytes(14)) tail += alphabet[byte % 62]
  return time + tail
}

const pool = new Uint8Array(4096)
let poolOffset = pool.length

/** Draws random bytes in large blocks, because the system call costs the same for any size. */
function randomBytes(count: number) {
  if (poolOffset + count > pool.length) {
    crypto.getRandomValues(pool)
    poolOffset = 0
  }
  return pool.subarray(poolOffset, (poolOffset += count))
}

let latestTime = 0

/**
 * Generates an identifier. Sessions sort newest first, everything else oldest first. The time never goes backwards,
 * even if the computer's clock is set back: otherwise the parts of an answer would change their order.
 */
export function generateID(
  kind: IdentifierKind,
  order: IdentifierOrder = kind === "session" ? "descending" : "ascending"
) {
  latestTime = Math.max(latestTime, Date.now())
  return `${prefixes[kind]}_${generateIDSuffix(order === "descending", latestTime)}`
}
