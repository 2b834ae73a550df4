// Server-sent events, which most providers use: "data:" lines, with an empty line after each event.

import { StringDecoder } from "node:string_decoder"
import type { Framer } from "#server/llm/transport/http.ts"

/** Also emits "[DONE]" as a frame: with some servers it is the only sign that the answer is complete. */
export function serverSentEvents(onFrame: (frame: string) => void): Framer {
  /** Holds back a character whose bytes have only partly arrived. */
  const decoder = new StringDecoder()
  /** The beginning of an incomplete line. */
  let incompleteLine = ""
  let data = ""
  let isOver = false

  const takeLine = (line: string) => {
    if (line === "") {
      const frame = data
      data = ""
      if (frame !== "") onFrame(frame)
    } else if (line.startsWith("data:")) {
      const value = line.slice("data:".length).replace(/^ /, "")
      if (value !== "[DONE]") return append(value)
      // Many servers end with "[DONE]", and some of them close the connection much later.
      isOver = true
      takeLine("")
      onFrame(JSON.stringify(value))
    } else if (line.startsWith("{")) {
      // Some servers omit "data:" when they report an error.
      data = line
    } else if (data !== "" && /^[\s}]/.test(line)) {
      // Some servers send an error as indented JSON over several lines.
      append(line)
    }
  }
  const append = (line: string) => (data = data === "" ? line : `${data}\n${line}`)

  const push = (chunk: Uint8Array) => {
    const text = decoder.write(chunk)
    let start = 0
    for (let end = text.indexOf("\n"); end >= 0 && !isOver; end = text.indexOf("\n", start)) {
      const line = incompleteLine + text.slice(start, end)
      incompleteLine = ""
      start = end + 1
      takeLine(line.endsWith("\r") ? line.slice(0, -1) : line)
    }
    incompleteLine += text.slice(start)
    return !isOver
  }

  // Some servers omit the last empty line.
  return { push, end: () => void push(Buffer.from("\n\n")) }
}
