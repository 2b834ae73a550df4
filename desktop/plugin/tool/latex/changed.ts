import type { CapabilityName } from "#common/cloud/capabilities.ts"
import type { JsonRecord } from "#common/json.ts"
import { recordOf, recordsOf, textOf } from "#desktop/cloud/answer.ts"
import type { ToolScope } from "#desktop/plugin/tool/tool.ts"

/** These change a file at once, and name it. */
const BY_NAME = new Set<string>([
  "latex.create_file",
  "latex.rename_file",
  "latex.delete_file"
] satisfies CapabilityName[])

/** The agent server can't take such changes back, and tells the user so when she undoes the turn. */
export function noteChangedPapers({ publish }: ToolScope, files: readonly JsonRecord[]) {
  const paths = files.flatMap(({ path }) => textOf(path) ?? [])
  if (paths.length > 0) publish({ changedPapers: paths })
}

export function noteCapability(scope: ToolScope, name: string, parameters: JsonRecord, answer: unknown) {
  if (name === "latex.accept") noteChangedPapers(scope, recordsOf(recordOf(answer)["files"]))
  if (BY_NAME.has(name)) noteChangedPapers(scope, [{ path: parameters["path"] ?? parameters["old_path"] }])
}
