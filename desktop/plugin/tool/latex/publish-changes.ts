import type { CapabilityName } from "#common/cloud/capabilities.ts"
import { type JsonRecord, optionalText, recordOf } from "#common/json.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import type { ToolScope } from "#desktop/plugin/tool/tool.ts"

/** The capabilities that change a file at once, and have its path as a parameter. */
const FILE_CAPABILITIES = new Set<string>([
  "latex.create_file",
  "latex.rename_file",
  "latex.delete_file"
] satisfies CapabilityName[])

/**
 * Publishes which files have changed at once. The agent server can't revert them, and says so when the user undoes the
 * turn.
 */
export function publishChangedPapers({ publish }: ToolScope, files: readonly JsonRecord[]) {
  const paths = files.flatMap(({ path }) => optionalText(path) ?? [])
  if (paths.length > 0) publish({ changedPapers: paths })
}

export function publishCapabilityChanges(scope: ToolScope, name: string, parameters: JsonRecord, answer: unknown) {
  if (name === "latex.accept") publishChangedPapers(scope, recordsOf(recordOf(answer)["files"]))
  if (FILE_CAPABILITIES.has(name)) publishChangedPapers(scope, [{ path: parameters["path"] ?? parameters["old_path"] }])
}
