// The lines of a text. They count from 1, and a final line end begins no further line.

export function linesOf(text: string) {
  const starts = [0]
  for (const { index } of text.matchAll(/\n(?!$)/g)) starts.push(index + 1)
  return {
    count: text === "" ? 0 : starts.length,
    /** The end of the text for a line beyond it. */
    startOf: (line: number) => starts[Math.max(line, 1) - 1] ?? text.length,
    lineAt: (offset: number) => starts.findLastIndex((start) => start <= offset) + 1
  }
}

/** Models write "\n", whatever the file has. */
export const withLineEndsOf = (text: string, written: string) =>
  text.includes("\r\n") && !/(?<!\r)\n/.test(text) ? written.replace(/\r?\n/g, "\r\n") : written
