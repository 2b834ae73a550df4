// Converts between offsets and line numbers. Lines are counted from 1, and a line end at the end of the text adds no
// line.

export function linesOf(text: string) {
  const starts = [0]
  for (const { index } of text.matchAll(/\n(?!$)/g)) starts.push(index + 1)
  return {
    count: text === "" ? 0 : starts.length,
    /** Returns the end of the text if there is no such line. */
    startOf: (line: number) => starts[Math.max(line, 1) - 1] ?? text.length,
    lineAt: (offset: number) => starts.findLastIndex((start) => start <= offset) + 1
  }
}

/** Converts the line ends of a text to those of the file. Models always write "\n". */
export const withLineEndsOf = (text: string, written: string) =>
  text.includes("\r\n") && !/(?<!\r)\n/.test(text) ? written.replace(/\r?\n/g, "\r\n") : written
