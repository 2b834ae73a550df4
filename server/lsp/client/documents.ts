// The files that are open in a language server. The server no longer reads these from disk, so changes have to be sent.

import { Effect, type PlatformError } from "effect"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import type { Connection } from "#server/lsp/client/connection.ts"
import { languageOf } from "#server/lsp/client/language.ts"
import { uriOf } from "#server/lsp/client/protocol.ts"
import type { Position } from "#server/lsp/diagnostic.ts"
import { type FileStat, FSUtil } from "#server/runtime/file/file-util.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"

export interface OpenDocument {
  readonly version: number
  readonly text: string
  /** Changes whenever the file is written. */
  readonly stamp: string
}

interface Documents {
  /** Sends the file's current content, and returns its document version. */
  readonly open: (path: string) => Effect.Effect<number, PlatformError.PlatformError>
  /** Sends changes that were made outside of the agent's tools to all open files except the given one. */
  readonly refresh: (except?: string) => Effect.Effect<void>
}

const FileChange = { created: 1, changed: 2, deleted: 3 }

export const makeDocuments = Effect.fnUntraced(function* (input: {
  readonly connection: Connection
  readonly files: Map<string, OpenDocument>
  readonly isIncremental: boolean
  /** The folder whose changes the server doesn't notice itself. */
  readonly unwatchedFolder: string | undefined
  /** Discards the diagnostics of a file whose text has changed. */
  readonly forget: (path: string) => void
}) {
  const { connection, files, isIncremental, unwatchedFolder, forget } = input
  const fs = yield* FSUtil
  // Without the lock, two writers could both open the file, or the older text could arrive last.
  const locks = KeyedMutex.makeUnsafe<string>()

  const read = Effect.fnUntraced(function* (path: string) {
    const stamp = stampOf(yield* fs.stat(path))
    return { stamp, text: decodeAnyEncoding(yield* fs.readFile(path)) }
  })

  const notifyFileChange = (path: string, type: number) =>
    connection.notify("workspace/didChangeWatchedFiles", { changes: [{ uri: uriOf(path), type }] })

  const sendText = (path: string, { stamp, text }: Omit<OpenDocument, "version">) => {
    const uri = uriOf(path)
    const before = files.get(path)
    const version = before === undefined ? 0 : before.version + 1
    files.set(path, { version, text, stamp })
    notifyFileChange(path, before === undefined ? FileChange.created : FileChange.changed)
    if (before === undefined) {
      forget(path)
      connection.notify("textDocument/didOpen", { textDocument: { uri, languageId: languageOf(path), version, text } })
    } else {
      const range = { start: { line: 0, character: 0 }, end: endPosition(before.text) }
      const contentChanges = [isIncremental ? { range, text } : { text }]
      connection.notify("textDocument/didChange", { textDocument: { uri, version }, contentChanges })
    }
    return version
  }

  const close = (path: string) => {
    files.delete(path)
    forget(path)
    connection.notify("textDocument/didClose", { textDocument: { uri: uriOf(path) } })
    notifyFileChange(path, FileChange.deleted)
  }

  const refreshFile = (path: string) =>
    Effect.gen(function* () {
      const known = files.get(path)
      if (known === undefined || known.stamp === stampOf(yield* fs.stat(path))) return
      const present = yield* read(path)
      if (present.text === known.text) return void files.set(path, { ...known, ...present })
      forget(path)
      sendText(path, present)
    }).pipe(
      Effect.catch(() => Effect.sync(() => close(path))),
      locks.withLock(path)
    )

  const documents: Documents = {
    open: (path) => Effect.map(read(path), (present) => sendText(path, present)).pipe(locks.withLock(path)),
    refresh: (except) =>
      Effect.suspend(() => {
        // Has the server read all files in it again when it next needs them.
        if (unwatchedFolder !== undefined) notifyFileChange(unwatchedFolder, FileChange.created)
        const others = [...files.keys()].filter((path) => path !== except)
        return Effect.forEach(others, refreshFile, { concurrency: 8, discard: true })
      })
  }
  return documents
})

const stampOf = ({ modifiedMs, size }: FileStat) => `${modifiedMs} ${size}`

/** The protocol counts UTF-16 code units, as JavaScript does, and accepts all three kinds of line endings. */
function endPosition(text: string): Position {
  const lines = text.split(/\r\n|\r|\n/)
  return { line: lines.length - 1, character: lines.at(-1)!.length }
}
