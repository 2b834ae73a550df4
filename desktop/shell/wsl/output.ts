// Reads the output of Windows programs. It is in UTF-16, UTF-8 or the system's code page, depending on the program
// and its version.

import { isUtf8 } from "node:buffer"
import { stripVTControlCharacters } from "node:util"
import type { InstalledDistro, OnlineDistro } from "#common/bridge/wsl.ts"

const MAX_REASON_LENGTH = 300

export const decodeOutput = (bytes: Buffer) => new TextDecoder(detectOutputEncoding(bytes)).decode(bytes)

/** Detects UTF-16 without a byte order mark by its zero bytes: every Latin letter and every line end has one. */
function detectOutputEncoding(bytes: Buffer) {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le"
  const pairs = Math.floor(bytes.length / 2)
  const isZeroAt = (index: number) => Number(bytes[index] === 0)
  let [even, odd] = [0, 0]
  for (let pair = 0; pair < pairs; pair++) {
    even += isZeroAt(2 * pair)
    odd += isZeroAt(2 * pair + 1)
  }
  if (pairs >= 2 && odd >= Math.ceil(pairs / 3) && 2 * even <= odd) return "utf-16le"
  if (isUtf8(bytes)) return "utf-8"
  // Chinese text has few zero bytes in UTF-16, and none in the code page of a Chinese Windows.
  return odd > 0 ? "utf-16le" : "gb18030"
}

/** Returns in one line why a command has failed, or "" if it has printed nothing. */
export const failureReason = ({ stdout, stderr }: { stdout: string; stderr: string }) =>
  [withoutWarnings(stderr), stdout, stderr].map(summarize).find(Boolean) ?? ""

/** Joins the lines and keeps the end, because installers print their progress first and the error last. */
export function summarize(text: string) {
  const lines = stripVTControlCharacters(text).split(/[\r\n]+/)
  const line = lines
    .map((part) => part.trim())
    .filter(Boolean)
    .join(" ")
  return line.length > MAX_REASON_LENGTH ? `…${line.slice(1 - MAX_REASON_LENGTH)}` : line
}

/** Removes the warning that WSL prints at every start if the user has a local proxy, which is common. */
const withoutWarnings = (text: string) => text.replace(/^wsl: .*$/gm, "")

/** Parses the table of installed distributions. Its heading and states are in the language of Windows. */
export const parseInstalledDistros = (text: string): InstalledDistro[] =>
  text.split(/\r?\n/).flatMap((line) => {
    const [, mark, name, version] = /^\s*(\*)?\s*(.*?)\s{2,}\S+(?: \S+)*\s+(\d+)\s*$/.exec(line) ?? []
    if (!name || isHeading(name)) return []
    return { name, version: Number(version), isDefault: mark === "*" }
  })

/** Parses the table of distributions that can be installed. Skips the sentences above it. */
export const parseOnlineDistros = (text: string): OnlineDistro[] =>
  text.split(/\r?\n/).flatMap((line) => {
    const [, name, label] = /^([\w.-]+)\s{2,}(.+)$/.exec(line.trim()) ?? []
    return name && label && !isHeading(name) ? { name, label } : []
  })

const isHeading = (name: string) => name.toLowerCase() === "name"
