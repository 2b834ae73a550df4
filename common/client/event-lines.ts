/** Cuts the text of an event stream, in whatever pieces it arrives, into the lines of each event. */
export function createEventLines() {
  let lines: string[] = []
  let unfinished = ""
  let isAfterReturn = false

  return {
    /** The events whose empty line has come. No text is looked at twice: one event may hold a PDF. */
    push(text: string) {
      const events: string[][] = []
      // A CR LF may be cut in two, and is still one line end.
      const pieces = (isAfterReturn ? text.replace(/^\n/, "") : text).split(/\r\n?|\n/)
      if (text !== "") isAfterReturn = text.endsWith("\r")
      pieces[0] = unfinished + pieces[0]
      unfinished = pieces.pop() ?? ""
      for (const line of pieces) {
        if (line !== "") lines.push(line)
        else if (lines.length > 0) {
          events.push(lines)
          lines = []
        }
      }
      return events
    },
    /** What has come of an event that is not finished. */
    rest: () => (unfinished === "" ? lines : [...lines, unfinished])
  }
}
