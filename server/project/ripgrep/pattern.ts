// Ripgrep takes every text for UTF-8. Many Chinese ones, above all tables from office programs, are in GB18030.

import { encodeGb18030 } from "#server/runtime/file/gb18030.ts"

/**
 * The same pattern in the bytes of GB18030. Nothing for one that a single Chinese character can satisfy: its two bytes
 * may also stand in the middle of a UTF-8 text.
 */
export function inGb18030(pattern: string): string | undefined {
  // In a set every byte would stand for itself.
  const grouped = pattern.replace(
    /(?<!\\)\[([^[\]^\\-]*)\]/g,
    (_, characters: string) => `(?:${[...characters].map(literal).join("|")})`
  )
  if (fewestChinese(grouped.replace(/\\.|\[.*?\]/gs, "a")) < 2) return undefined
  const inBytes = grouped
    .replace(/\\.|\[.*?\]|\./gs, (token) => ([".", "\\w"].includes(token) ? `(?:${anyPair}|${token})` : token))
    .replace(/[^\0-\x7F]/gu, (character) => `(?:${escaped(encodeGb18030(character))})`)
  return `(?-u:${inBytes})`
}

/** The two bytes of a Chinese character, which "." would take for two characters. */
const anyPair = "[\\x81-\\xFE][\\x30-\\xFE]"

const literal = (character: string) => character.replace(/[.*+?^${}()|]/, "\\$&")

/** How many Chinese characters a match has at least. From the inside out, a group becomes as many as it stands for. */
function fewestChinese(pattern: string): number {
  const [group, inner, optional] = /\((?:\?[^()|]*?[:>=!])?([^()]*)\)([?*]|\{0?,)?/.exec(pattern) ?? []
  if (group !== undefined) {
    return fewestChinese(pattern.replace(group, () => (optional ? "" : "鹭".repeat(fewestChinese(inner!)))))
  }
  const certain = pattern.replace(/.([?*]|\{0?,)/gsu, "").split("|")
  return Math.min(...certain.map((text) => text.match(/[^\0-\x7F]/gu)?.length ?? 0))
}

const escaped = (bytes: Buffer) => bytes.toString("hex").replace(/../g, "\\x$&")
