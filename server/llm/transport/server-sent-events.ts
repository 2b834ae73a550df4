// The frames of most providers: lines that begin with "data:", and an empty line after each event.

import { type Framer } from "#server/llm/transport/http.ts"

const lineFeed = 10
const carriageReturn = 13

/** Lines are cut as bytes, so that no character is ever read in halves. */
export const serverSentEvents = (onFrame: (frame: string) => void): Framer => {
  /** The beginning of a line whose end has not arrived. */
  let begun: Array<Uint8Array> = []
  let data = ""
  let isOver = false

  const takeLine = (line: string) => {
    if (line === "") {
      const frame = data
      data = ""
      if (frame !== "") onFrame(frame)
    } else if (line.startsWith("data:")) {
      const value = line.slice(line[5] === " " ? 6 : 5)
      // Many servers say so, and some close much later.
      if (value === "[DONE]") isOver = true
      else data = data === "" ? value : `${data}\n${value}`
    } else if (line.startsWith("{")) {
      // Some servers forget the frame when they report an error.
      data = line
    }
  }

  const push = (arrived: Uint8Array) => {
    const isWhole = begun.length === 0
    const isCut = !arrived.includes(lineFeed)
    if (isCut) {
      begun.push(arrived)
      return true
    }
    const bytes = isWhole
      ? Buffer.from(arrived.buffer, arrived.byteOffset, arrived.length)
      : Buffer.concat([...begun, arrived])
    let start = 0
    for (let end = bytes.indexOf(lineFeed); end >= 0 && !isOver; end = bytes.indexOf(lineFeed, start)) {
      takeLine(bytes.toString("utf8", start, bytes[end - 1] === carriageReturn ? end - 1 : end))
      start = end + 1
    }
    begun = start < bytes.length ? [bytes.subarray(start)] : []
    return !isOver
  }

  // Some servers leave out the last empty line.
  return { push, end: () => void push(Buffer.from("\n\n")) }
}
