// Makes ripgrep find Chinese text in GB18030. It reads every file as UTF-8, but many Chinese files, above all tables
// from office programs, are in GB18030.

import { encodeGb18030 } from "#common/encoding/gb18030.ts"

/**
 * Converts a pattern to the bytes of GB18030. Returns undefined if a single Chinese character can match: its two bytes
 * may also occur inside of a UTF-8 text.
 */
export function toGb18030Pattern(pattern: string): string | undefined {
  // Character sets become groups, since each byte would be a member of its own in a set.
  const grouped = pattern.replace(
    /(?<!\\)\[([^[\]^\\-]*)\]/g,
    (_, characters: string) => `(?:${[...characters].map(escapeCharacter).join("|")})`
  )
  if (minChineseLength(grouped.replace(/\\.|\[.*?\]/gs, "a")) < 2) return undefined
  const inBytes = grouped
    .replace(/\\.|\[.*?\]|\./gs, (token) => ([".", "\\w"].includes(token) ? `(?:${anyPair}|${token})` : token))
    .replace(/[^\0-\x7F]/gu, (character) => `(?:${toByteEscapes(encodeGb18030(character))})`)
  return `(?-u:${inBytes})`
}

/** The two bytes of a Chinese character, which "." would match as two characters. */
const anyPair = "[\\x81-\\xFE][\\x30-\\xFE]"

const escapeCharacter = (character: string) => character.replace(/[.*+?^${}()|]/, "\\$&")

/**
 * Returns the minimal number of Chinese characters in a match. Groups are replaced from the inside out by as many
 * characters as they require.
 */
function minChineseLength(pattern: string): number {
  const [group, inner, optional] = /\((?:\?[^()|]*?[:>=!])?([^()]*)\)([?*]|\{0?,)?/.exec(pattern) ?? []
  if (group !== undefined) {
    return minChineseLength(pattern.replace(group, () => (optional ? "" : "鹭".repeat(minChineseLength(inner!)))))
  }
  const alternatives = pattern.replace(/.([?*]|\{0?,)/gsu, "").split("|")
  return Math.min(...alternatives.map((text) => text.match(/[^\0-\x7F]/gu)?.length ?? 0))
}

const toByteEscapes = (bytes: Buffer) => bytes.toString("hex").replace(/../g, "\\x$&")
