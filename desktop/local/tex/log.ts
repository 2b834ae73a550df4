// Parses the errors in the logs of TeX and BibTeX. File names are returned as they appear in the log.

import { isUtf8 } from "node:buffer"
import { open } from "node:fs/promises"
import { adviseDebianPackage } from "#desktop/local/tex/debian-packages.ts"

export interface LoggedError {
  file?: string | undefined
  line?: number | undefined
  message: string
}

const MAX_ERRORS = 100
const MAX_MESSAGE_LENGTH = 500
const KEPT_BYTES_AT_EACH_END = 1024 * 1024

const LOCATED = /^((?:\.{1,2}\/|\/|[a-z]:[/\\])[^:]{1,1000}):(\d+): +(.*)$/i
const UNLOCATED = /^(?:! |!(?=\w+TeX error))(.+)$/
/** Further lines of a package's message begin with the package's name in brackets. */
const CONTINUED = /^\([\w-]+\)(?: +(.*))?$/
const STOP = "Emergency stop."

/** Reads a log, or the beginning and the end of a long one: a document in an endless loop can write gigabytes. */
export async function readLog(path: string, encoding = "utf-8") {
  await using file = await open(path)
  const { size } = await file.stat()
  if (size <= 2 * KEPT_BYTES_AT_EACH_END) return decodeLog(await file.readFile(), encoding)
  const partAt = async (position: number) =>
    decodeLog((await file.read({ buffer: Buffer.alloc(KEPT_BYTES_AT_EACH_END), position })).buffer, encoding)
  return `${await partAt(0)}\n\n[日志过长，中间部分已省略]\n\n${await partAt(size - KEPT_BYTES_AT_EACH_END)}`
}

/** Names of files are in UTF-8, also where the document is in another encoding. */
function decodeLog(bytes: Buffer, encoding: string) {
  if (encoding === "utf-8" || isUtf8(bytes)) return bytes.toString()
  const lines = bytes.toString("latin1").split("\n")
  const decode = (line: Buffer) => (isUtf8(line) ? line.toString() : new TextDecoder(encoding).decode(line))
  return lines.map((line) => decode(Buffer.from(line, "latin1"))).join("\n")
}

export function texErrors(log: string) {
  const lines = log.split(/\r?\n/)
  const errors: LoggedError[] = []
  for (const [index, text] of lines.entries()) {
    const error = errorOn(text)
    if (!error || error.message.startsWith("==> Fatal error")) continue
    const previous = errors.at(-1)
    if (error.message === STOP && previous) {
      // A missing file is reported without a location, which only the following "Emergency stop" has.
      if (previous.file === undefined) Object.assign(previous, { ...error, message: previous.message })
      continue
    }
    const fullMessage = completeMessage(error.message, lines.slice(index + 1, index + 10))
    const message = adviseDebianPackage(fullMessage.slice(0, MAX_MESSAGE_LENGTH))
    const isRepeated = errors.some(
      (other) => other.file === error.file && other.line === error.line && other.message === message
    )
    if (!isRepeated && errors.push({ ...error, message }) === MAX_ERRORS) break
  }
  // If "Emergency stop" is the only error, this line has the reason, such as a missing \end{document}.
  const reason = /^\*\*\* \((.+)\)\r?$/m.exec(log)?.[1]
  return errors.map((error) => (error.message === STOP && reason ? { ...error, message: `${STOP} ${reason}` } : error))
}

/**
 * What a document class has printed before it ended TeX, for example because a package is missing. Undefined if the text
 * of the document was reached: TeX then looks for its .aux file.
 */
export function lastWordsOfClass(log: string) {
  const [printed = ""] = log.split("\nHere is how much of TeX's memory")
  if (/^No file .+\.aux\.|\(\S*\.aux\b/m.test(printed)) return undefined
  const lines = printed.split(/\r?\n/).map((line) => line.trim())
  // TeX and LaTeX print the names of opened files in between.
  const isSaid = (line: string) => !/^[)\s]*$|^\(|^(Document Class|Package|File): /.test(line)
  const linesToLastSaid = lines.slice(0, lines.findLastIndex(isSaid) + 1)
  const lastSaid = linesToLastSaid.slice(linesToLastSaid.findLastIndex((line) => !isSaid(line)) + 1)
  return lastSaid.slice(-5).join(" ").slice(0, MAX_MESSAGE_LENGTH)
}

/**
 * BibTeX prints the location after the message, on the same line or the next one. A style can repeat a message for each
 * field of an entry.
 */
export function bibtexErrors(output: string): LoggedError[] {
  const reports = output.matchAll(/^(.+?)(?:\r?\n(?:while executing)?)?---line (\d+) of file (.+?)\r?$/gm)
  const errors = Array.from(reports, ([, message = "", line, file = ""]) => ({ file, line: Number(line), message }))
  const unique = new Map(errors.map((error) => [JSON.stringify(error), error]))
  return [...unique.values()].slice(0, MAX_ERRORS)
}

/** The file whose name BibTeX refused because of a blank. BibTeX breaks the line at the blank. */
export function nameWithBlank(output: string) {
  const [, start, end] =
    /^White space.+\r?\n : \\(?:@input|bibdata)\{(.+)\r?\n : +(.+?)(?:\.aux)?\}/m.exec(output) ?? []
  return start && `${start} ${end}`
}

function errorOn(text: string): LoggedError | undefined {
  const [, file, line, message = ""] = LOCATED.exec(text) ?? []
  if (file !== undefined) return { file, line: Number(line), message: message.trim() }
  const unlocated = UNLOCATED.exec(text)?.[1]
  return unlocated === undefined ? undefined : { message: unlocated.trim() }
}

function completeMessage(message: string, following: readonly string[]) {
  // The next line quotes the source up to the unknown command.
  if (message === "Undefined control sequence.") {
    const command = /\\[^\\\s]+(?=\s*$)/.exec(following[0] ?? "")?.[0]
    return command ? `Undefined control sequence ${command}` : message
  }
  const parts = [message]
  for (const text of following) {
    const continued = CONTINUED.exec(text.trimEnd())
    if (!continued) break
    if (continued[1]) parts.push(continued[1])
  }
  return parts.join(" ")
}
