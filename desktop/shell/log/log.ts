// Writes the logs: one folder for each run, one file for each scope.

import { appendFileSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from "node:fs"
import { join } from "node:path"
import { inspect } from "node:util"

/** Only warnings and errors are also printed to the terminal. */
type Level = "debug" | "info" | "warn" | "error"

const MAX_FILE_BYTES = 5 * 1024 * 1024
const RETENTION_MS = 14 * 24 * 60 * 60 * 1000

let runFolder: string | undefined
let toConsole = false
const sizes = new Map<string, number>()

/** Returns the folder of this run. */
export function initLogging(root: string, options: { console: boolean }) {
  runFolder = join(root, `${timeStamp()}-${process.pid}`)
  sizes.clear()
  toConsole = options.console
  if (toConsole) process.stdout.on("error", closeConsole)
  deleteOldLogs(root)
  return runFolder
}

/** Never throws, so that a full disk doesn't stop the caller. */
export function write(scope: string, message: string, data?: unknown, level: Level = "info") {
  const details = data === undefined ? "" : ` ${inspect(data, { depth: 6, breakLength: Infinity, compact: true })}`
  const line = redact(`[${new Date().toISOString()}] [${level}] (${scope}) ${message}${details}\n`)
  if (toConsole && (level === "warn" || level === "error")) process.stdout.write(line)
  if (runFolder === undefined) return
  try {
    append(runFolder, scope.replace(/[^\w-]/g, "_") || "main", line)
  } catch (error) {
    if (!toConsole) console.error(line, String(error))
  }
}

/** Returns a handler for `promise.catch`. */
export const logFailure = (scope: string, message: string) => (error: unknown) =>
  write(scope, message, { error }, "error")

/**
 * Removes tokens from log messages. A browser logs the full address of a failed WebSocket, and users send their logs to
 * others.
 */
export const redact = (text: string) =>
  text
    .replace(/\beyJ[\w-]+\.[\w-]+\.[\w-]*/g, "[redacted]")
    .replace(/\b((?:auth|access|refresh)_token|ticket)=[^&\s"'\\]+/gi, "$1=[redacted]")
    .replace(/\b(authorization\\?["']?\s*[:=]\s*\\?["']?)[^"'\\\r\n]+/gi, "$1[redacted]")
    .replace(/\b((?:(?:auth|access|refresh)_token|ticket)\\?["']?\s*:\s*\\?["'])[^"'\\\r\n]+/gi, "$1[redacted]")

export const timeStamp = () => new Date().toISOString().replace(/[-:]|\.\d+Z$/g, "")

function append(folder: string, name: string, line: string) {
  const file = join(folder, `${name}.log`)
  const bytes = Buffer.byteLength(line)
  const size = sizes.get(name) ?? 0
  const isFull = size > 0 && size + bytes > MAX_FILE_BYTES
  // Deleted first: if this write fails, the next one creates the folder again.
  sizes.delete(name)
  if (size === 0) mkdirSync(folder, { recursive: true, mode: 0o700 })
  if (isFull) renameSync(file, join(folder, `${name}.old.log`))
  appendFileSync(file, line, { mode: 0o600 })
  sizes.set(name, isFull ? bytes : size + bytes)
}

/**
 * The terminal, or the program that has read the output, was closed. The app continues, because it may still have to
 * save something.
 */
function closeConsole() {
  toConsole = false
}

function deleteOldLogs(root: string) {
  if (!statSync(root, { throwIfNoEntry: false })?.isDirectory()) return
  for (const path of readdirSync(root).map((name) => join(root, name))) {
    try {
      if (statSync(path).mtimeMs < Date.now() - RETENTION_MS) rmSync(path, { recursive: true, force: true })
    } catch (error) {
      write("main", "failed to delete an old log", { path, error }, "warn")
    }
  }
}
