// The tool that applies a patch to several files: to all of them or none.

import { Effect, Schema } from "effect"
import { VcsFileDiff } from "#common/records/vcs.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { diffOf, type FileChange } from "#server/tool/file/change.ts"
import { trimDiff } from "#server/tool/file/diff.ts"
import { describeNewerLines } from "#server/tool/file/newer-lines.ts"
import { FileChangedError, UnreadFileError } from "#server/tool/file/replace-whole.ts"
import { applyHunks, pathsOf, withPaths } from "#server/tool/patch/files.ts"
import { description, parameters } from "#server/tool/patch/patch.ts"
import { callOf, passErrorsToModel, toolLayer, withFailureMessage } from "#server/tool/v2/call.ts"
import { LocationMutation, type ResolvedTarget } from "#server/tool/v2/file/location-mutation.ts"
import { FileMutationV2 } from "#server/tool/v2/file/mutation.ts"
import { assertEdit, assertFolders, assertRead } from "#server/tool/v2/file/permission.ts"
import { fileRules } from "#server/tool/v2/file/rules.ts"
import { parsePatchHunks } from "#server/tool/v2/patch/parser.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { passRefusalToModel } from "#server/tool/v2/permission/refusal.ts"
import { ToolsV2 } from "#server/tool/v2/registry.ts"
import { ToolV2 } from "#server/tool/v2/tool.ts"

export const patchTool = LayerNode.makeLocationNode({
  name: "tool/apply_patch",
  layer: toolLayer("apply_patch", Effect.gen(make)),
  dependencies: [FileMutationV2.node, Location.node, LocationMutation.node, PermissionV2.node, ToolsV2.node]
})

function* make() {
  const { directory } = yield* Location
  const files = yield* FileMutationV2
  const permission = yield* PermissionV2
  const places = yield* LocationMutation

  return ToolV2.make({
    description,
    permission: "edit",
    input: parameters,
    output: Schema.Struct({ files: Schema.Array(VcsFileDiff), note: Schema.String }),
    structured: Schema.Struct({ files: Schema.Array(VcsFileDiff) }),
    // The note is meant for the model only and is left out of the structured result.
    toStructuredOutput: ({ output: { files } }) => ({ files }),
    toModelOutput: ({ output }) => [
      {
        type: "text",
        text:
          ["Patch applied successfully.", ...output.files.map(({ status, file }) => `${status} ${file}`)].join("\n") +
          output.note
      }
    ],
    // Runs from checks to requests to changes: parse, resolve the paths, apply the rules that
    // deny, ask for folders and reading, and only then let `files.change` plan the new contents
    // and ask for the edit. Refusals and the listed errors are passed to the model.
    execute: ({ patchText }, context) =>
      Effect.gen(function* () {
        const hunks = yield* Effect.fromResult(parsePatchHunks(patchText))
        if (hunks.length === 0)
          return yield* new ToolCallError({ reason: "invalid", message: "The patch names no file to change." })
        // Keyed by the path as the patch writes it. The lookups below use `!` because this loop
        // has resolved the paths of all hunks, including the destination of a move.
        const targets = new Map<string, ResolvedTarget>()
        for (const hunk of hunks) {
          for (const path of pathsOf(hunk)) {
            const target = places.resolve(path, { keepsLink: hunk.type === "delete" })
            targets.set(path, yield* target.pipe(withFailureMessage(`Unable to change ${path}`)))
          }
        }
        const rules = yield* fileRules(context, permission, directory)
        // Goes through all targets before the first request, so the user isn't asked about a patch
        // that a rule forbids anyway. The rules see the canonical path, not the written one.
        for (const { canonical } of targets.values()) {
          if (yield* rules.isDenied("edit", canonical)) return yield* Effect.fail(new Error(`No edits of ${canonical}`))
        }
        // Updates need read access too: a patch could reveal the content of a file, or move it where it may be read.
        for (const { type, path } of hunks) {
          // The empty name asks about the target itself. For additions and deletions the answer
          // isn't used.
          const { canSeeName } = yield* rules.disclosureIn(targets.get(path)!.canonical)
          if (type === "update" && !canSeeName("")) return yield* Effect.fail(new Error(`${path} may not be read`))
        }
        const asking = { context, permission }
        yield* assertFolders(asking, [...targets.values()])
        // A patch that fails tells that a line isn't there, and a file could be read without asking under its new name.
        const updated = hunks.flatMap(({ type, path }) => (type === "update" ? [targets.get(path)!.resource] : []))
        // A patch that only adds or deletes files makes no read request.
        if (updated.length > 0)
          yield* assertRead(asking, updated, { directory, metadata: { filepath: updated.join(", ") } })

        // Maps canonical paths to the names used in requests and results. Two spellings of one
        // file, such as a.md and ./a.md, fall together if they resolve to the same canonical path,
        // so `paths` has no duplicates.
        const resources = new Map(Array.from(targets.values(), ({ canonical, resource }) => [canonical, resource]))
        const paths = [...resources.keys()]
        const toPatchFile = (change: FileChange) => patchFile(change, (path) => resources.get(path)!)
        // From here on the hunks name their files by canonical path, as `paths` does, so that
        // applyHunks can match the two.
        const placedHunks = hunks.map((hunk) => withPaths(hunk, (path) => targets.get(path)!.canonical))
        const changes = yield* files.change({
          call: callOf(context),
          paths,
          // Works out the new contents of all files together. If one hunk can't be applied, the
          // plan as a whole fails.
          plan: (found, changed, unread) => applyHunks(found, { changed, unread }, paths, placedHunks, "end"),
          askPermission: Effect.fnUntraced(function* (proposed) {
            // A moved file counts with its old and its new path, so moving a.md to b.md asks for
            // an edit of both.
            const changed = proposed.flatMap(({ path, movedFrom }) => [...(movedFrom ? [movedFrom] : []), path])
            const touchedResources = changed.map((path) => resources.get(path)!)
            // One request shows the joined diff of all files, so the user decides about the patch
            // as a whole.
            const diff = trimDiff(proposed.map((change) => toPatchFile(change).patch).join(""))
            const metadata = { filepath: touchedResources.join(", "), diff }
            yield* assertEdit(asking, touchedResources, { directory, metadata })
          })
        })
        return { files: changes.map(toPatchFile), note: describeNewerLines(changes) }
      }).pipe(
        passRefusalToModel,
        passErrorsToModel(FileChangedError, ToolCallError, ToolCallError, UnreadFileError),
        withFailureMessage("Unable to apply the patch")
      )
  })
}

/** The description of a change for clients. */
function patchFile(change: FileChange, nameOf: (path: string) => string) {
  // The diff is made under the resource name, so the patch text shows that name in place of the
  // canonical path.
  const { patch, additions, deletions } = diffOf({ ...change, path: nameOf(change.path) })
  // Decided by which content is missing: none before means added, none after means deleted. A
  // change with both is modified, also if the file was moved, and it is listed under its new path.
  const status = change.before === undefined ? "added" : change.after === undefined ? "deleted" : "modified"
  return { file: nameOf(change.path), patch, status, additions, deletions } as const
}
