// Changes files for the tools: asks for permission, changes all files or none, formats them and reports errors in them.

import { Context, Effect, Layer, type PlatformError, Record } from "effect"
import { Event } from "#common/records/event.ts"
import type { PermissionError } from "#server/config/permission/error.ts"
import { KnownFiles } from "#server/history/known-files.ts"
import { type Diagnostics, formatErrors } from "#server/lsp/diagnostic.ts"
import { Formatters } from "#server/lsp/formatter/formatter.ts"
import { LSP } from "#server/lsp/lsp.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import type { ToolCallError } from "#server/tool/call-error.ts"
import { assertExternalDirectoryEffect } from "#server/tool/external-directory.ts"
import { diffOf, type FileChange, isText } from "#server/tool/file/change.ts"
import { trimDiff } from "#server/tool/file/diff.ts"
import { askToEdit, askToRead, isReadAllowed, refuseDenied } from "#server/tool/file/rules.ts"
import { decode, encode } from "#server/tool/file/text.ts"
import { changeFiles, type Plan } from "#server/tool/file/transaction.ts"
import { noteOnCard } from "#server/tool/running-commands.ts"
import type { ToolContext } from "#server/tool/tool.ts"

/**
 * Only `errors` is limited to files that the agent may read or has just written. `diagnostics` is
 * passed on whole, so text for the model has to come from `errors`.
 */
interface ChangeResult {
  readonly changes: readonly FileChange[]
  readonly diagnostics: Diagnostics
  /** The errors among the diagnostics, as text to append to the tool's output. */
  readonly errors: string
}

export class FileMutation extends Context.Service<
  FileMutation,
  {
    /** The plan may read and change only the files in `paths`. */
    readonly change: <E>(
      context: ToolContext,
      paths: readonly string[],
      plan: Plan<E>
    ) => Effect.Effect<ChangeResult, E | PermissionError | ToolCallError | PlatformError.PlatformError>
  }
>()("@kestrune/FileMutation") {
  static readonly layer = Layer.effect(FileMutation, Effect.gen(make))
  /**
   * These are the five services that `make` asks for. One that it newly needs has to be listed
   * here too.
   */
  static readonly node = LayerNode.make({
    service: FileMutation,
    layer: FileMutation.layer,
    dependencies: [FSUtil.node, Formatters.node, KnownFiles.node, LSP.node, EventV2Bridge.node]
  })
}

function* make() {
  const fs = yield* FSUtil
  const formatters = yield* Formatters
  const knownFiles = yield* KnownFiles
  const lsp = yield* LSP
  const events = yield* EventV2Bridge

  const change = Effect.fn("FileMutation.change")(function* <E>(
    context: ToolContext,
    paths: readonly string[],
    plan: Plan<E>
  ) {
    // Comes before `changeFiles`, which gets the plan, so a denied path gives the same refusal
    // whether or not the plan would have fitted the file.
    for (const path of paths) yield* refuseDenied(context, "edit", path)
    yield* assertExternalDirectoryEffect(context, paths)
    // Looked up on each call, unlike the services above, because the directory belongs to the
    // instance that the call runs in.
    const { directory } = yield* currentInstance
    const changes = yield* changeFiles({
      call: context,
      directory,
      paths,
      plan,
      askPermission: (proposed) => askToChange(context, proposed),
      noteCommand: noteOnCard(context),
      // Formatting can be interrupted. The files then stay unformatted.
      apply: (store) =>
        Effect.acquireUseRelease(
          store,
          (storedChanges) => Effect.forEach(storedChanges, formatFile),
          (storedChanges) => Effect.forEach(storedChanges, announceChange)
        )
    }).pipe(Effect.provideService(FSUtil, fs), Effect.provideService(KnownFiles, knownFiles))

    // A deleted file has no `after` and leaves nothing to check. Changing a.ts and deleting b.ts
    // gives just a.ts; a moved file counts under its new path.
    const writtenPaths = changes.flatMap(({ path, after }) => (after === undefined ? [] : [path]))
    // All files are touched before the diagnostics are fetched. Otherwise these could still
    // describe the text from before the change.
    yield* Effect.forEach(writtenPaths, (path) => lsp.touchFile(path, "document"), { concurrency: "unbounded" })
    const diagnostics = yield* lsp.diagnostics()
    // Errors name files and may quote them, so those of files that the agent may not read are left out.
    const isReadable = (path: string) =>
      writtenPaths.includes(path) ? Effect.succeed(true) : isReadAllowed(context, path)
    const readablePaths = yield* Effect.filter(Object.keys(diagnostics), isReadable)
    const readableDiagnostics = Record.filter(diagnostics, (_, path) => readablePaths.includes(path))
    return { changes, diagnostics, errors: describeErrors(readableDiagnostics, writtenPaths) }
  })

  /** Restores the byte-order mark if the formatter has removed it. */
  const formatFile = Effect.fnUntraced(function* (fileChange: FileChange) {
    // Deleted files and those that aren't text never reach the formatter. If it reports that it
    // did nothing, the planned change stands and the file isn't read again.
    if (!isText(fileChange.after) || !(yield* formatters.file(fileChange.path))) return fileChange
    const written = yield* fs.readFile(fileChange.path)
    const formatted = yield* decode(written)
    // The text and the rest of the format come from what the formatter left on disk, so that the
    // returned change matches the file. Only the byte-order mark comes from the plan. If that had
    // one and the formatter dropped it, the marks differ and the file is written once more; if
    // they agree, there is no second write.
    const after = { text: formatted.text, format: { ...formatted.format, bom: fileChange.after.format.bom } }
    if (formatted.format.bom !== after.format.bom) {
      const next = yield* encode(after.text, after.format)
      yield* fs.replaceUnchanged(fileChange.path, { expected: written, next })
    }
    return { ...fileChange, after }
  })

  // Runs as the release step, so the events go out even if formatting fails or is interrupted.
  // Moving a to b publishes "unlink" for a, then an edit and "add" for b, although `before` is
  // set. A deletion publishes just "unlink", and a change in place an edit and "change".
  const announceChange = Effect.fnUntraced(function* ({ path, movedFrom, before, after }: FileChange) {
    const gone = after === undefined ? path : movedFrom
    if (gone !== undefined) yield* events.publish(Event.FileChanged, { file: gone, event: "unlink" })
    if (after === undefined) return
    yield* events.publish(Event.FileEdited, { file: path })
    const isNew = before === undefined || movedFrom !== undefined
    yield* events.publish(Event.FileChanged, { file: path, event: isNew ? "add" : "change" })
  })

  return FileMutation.of({ change })
}

const askToChange = Effect.fnUntraced(function* (context: ToolContext, changes: readonly FileChange[]) {
  // A file could be read without asking under its new name.
  const movedPaths = changes.flatMap(({ movedFrom = [] }) => movedFrom)
  if (movedPaths.length > 0) yield* askToRead(context, movedPaths, { filepath: movedPaths.join(", ") })

  // A move needs the right to edit both names: a moved to b gives [a, b].
  const paths = changes.flatMap(({ path, movedFrom }) => (movedFrom === undefined ? [path] : [movedFrom, path]))
  const diff = trimDiff(changes.map((change) => diffOf(change).patch).join(""))
  yield* askToEdit(context, paths, { filepath: paths.join(", "), diff })
})

const MAX_PROJECT_DIAGNOSTICS_FILES = 5

/**
 * Returns an empty string if there are no errors. Otherwise each block begins with a blank line,
 * so the text can be appended to a tool's output as it is.
 */
function describeErrors(diagnostics: Diagnostics, writtenPaths: readonly string[]) {
  let text = ""
  let others = 0
  for (const [path, found] of Object.entries(diagnostics)) {
    const block = formatErrors(path, found)
    if (block === "") continue
    // Files that were written are always described and don't count towards the limit. `others` is
    // compared before it grows, so 0 to 4 pass and a sixth other file is left out. Files without
    // errors were skipped above and use up no place.
    if (writtenPaths.includes(path)) text += `\n\nLSP errors detected in this file, please fix:\n${block}`
    else if (others++ < MAX_PROJECT_DIAGNOSTICS_FILES) text += `\n\nLSP errors detected in other files:\n${block}`
  }
  return text
}
