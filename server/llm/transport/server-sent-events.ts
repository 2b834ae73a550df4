// The frames of most providers: lines that begin with "data:", and an empty line after each event.

import { StringDecoder } from "node:string_decoder"
import type { Framer } from "#server/llm/transport/http.ts"

/** "[DONE]" is a frame too: some servers say in no other way that an answer is whole. */
export function serverSentEvents(onFrame: (frame: string) => void): Framer {
  /** It holds back a character that has arrived in part. */
  const decoder = new StringDecoder()
  /** The beginning of a line whose end has not arrived. */
  let begun = ""
  let data = ""
  let isOver = false

  const takeLine = (line: string) => {
    if (line === "") {
      const frame = data
      data = ""
      if (frame !== "") onFrame(frame)
    } else if (line.startsWith("data:")) {
      const value = line.slice(line[5] === " " ? 6 : 5)
      if (value !== "[DONE]") return append(value)
      // Many servers say so, and some close much later.
      isOver = true
      takeLine("")
      onFrame(JSON.stringify(value))
    } else if (line.startsWith("{")) {
      // Some servers forget the frame when they report an error.
      data = line
    } else if (data !== "" && /^[\s}]/.test(line)) {
      // Others indent its JSON.
      append(line)
    }
  }
  const append = (line: string) => (data = data === "" ? line : `${data}\n${line}`)

  const push = (arrived: Uint8Array) => {
    const text = decoder.write(arrived)
    let start = 0
    for (let end = text.indexOf("\n"); end >= 0 && !isOver; end = text.indexOf("\n", start)) {
      const line = begun + text.slice(start, end)
      begun = ""
      start = end + 1
      takeLine(line.endsWith("\r") ? line.slice(0, -1) : line)
    }
    begun += text.slice(start)
    return !isOver
  }

  // Some servers leave out the last empty line.
  return { push, end: () => void push(Buffer.from("\n\n")) }
}
