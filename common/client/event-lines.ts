/** Splits the text of an event stream into the lines of each event, whatever pieces it arrives in. */
export function createEventLines() {
  let lines: string[] = []
  let unfinished = ""
  let isAfterReturn = false

  return {
    /**
     * Returns the events that are complete now. Each text is searched only once, because an event may contain a PDF.
     */
    push(text: string) {
      const events: string[][] = []
      // A CR LF that is split over two pieces counts as one line end.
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
    /** Returns the lines of the unfinished event. */
    rest: () => (unfinished === "" ? lines : [...lines, unfinished])
  }
}
