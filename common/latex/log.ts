/** TeX begins an error with "! ", or with the file and line. */
const FIRST_ERROR = /^(! |.+\.\w+:\d+: )/m

/**
 * Shortens a log to the part around its first error, because later errors are mostly consequences of it. Without an
 * error, returns the end, where a compile tells why it stopped.
 */
export function excerptLatexLog(log: string, maxLength: number) {
  const error = log.search(FIRST_ERROR)
  // The lines before an error tell which files were read.
  const wantedStart = error === -1 ? log.length : error - Math.floor(maxLength / 4)
  const start = Math.max(0, Math.min(wantedStart, log.length - maxLength))
  return log.slice(start, start + maxLength).replace(/^\p{Surrogate}|\p{Surrogate}$/gu, "")
}
