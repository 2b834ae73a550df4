const SAMPLE_LENGTH = 4096

/** 32-bit FNV-1a over the UTF-16 code units, in base 36. For cache keys: it is fast, and it can collide. */
export function checksum(text: string | undefined) {
  if (!text) return undefined
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193)
  return (hash >>> 0).toString(36)
}

/**
 * Hashes texts of more than `limit` characters by their length and five samples only. May be used by views of long
 * texts that don't change in place.
 */
export function sampledChecksum(content: string | undefined, limit = 500_000) {
  if (!content || content.length <= limit) return checksum(content)
  const last = content.length - SAMPLE_LENGTH
  const points = [0, 0.25, 0.5, 0.75].map((share) => Math.floor(content.length * share))
  const hashes = [...points, last].map((point) => {
    const start = Math.max(0, Math.min(last, point - SAMPLE_LENGTH / 2))
    return checksum(content.slice(start, start + SAMPLE_LENGTH))
  })
  return [content.length, ...hashes].join(":")
}
