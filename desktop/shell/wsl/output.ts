// What Windows' own programs print: in UTF-16, UTF-8 or the system's code page, depending on program and version.

import { isUtf8 } from "node:buffer"
import { stripVTControlCharacters } from "node:util"

const MAX_REASON_LENGTH = 300

export const decodeOutput = (bytes: Buffer) => new TextDecoder(detectOutputEncoding(bytes)).decode(bytes)

/** Without a byte order mark: half of a Latin letter is zero in UTF-16, and so is half of any line's end. */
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
  // A line of Chinese has few zeros in UTF-16, and none in the code page of a Chinese Windows.
  return odd > 0 ? "utf-16le" : "gb18030"
}

/** Why a command has failed, in one line. Empty when it has said nothing. */
export const failureReason = ({ stdout, stderr }: { stdout: string; stderr: string }) =>
  [withoutWarnings(stderr), stdout, stderr].map(summarize).find(Boolean) ?? ""

/** The end says more than the beginning, where an installer tells of its progress. */
export function summarize(text: string) {
  const lines = stripVTControlCharacters(text).split(/[\r\n]+/)
  const line = lines
    .map((part) => part.trim())
    .filter(Boolean)
    .join(" ")
  return line.length > MAX_REASON_LENGTH ? `…${line.slice(1 - MAX_REASON_LENGTH)}` : line
}

/** WSL has a warning for every start beside a local proxy, which most of our users have. */
const withoutWarnings = (text: string) => text.replace(/^wsl: .*$/gm, "")
