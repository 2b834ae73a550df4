// Reads the created project or document from an operation's output. Each service uses another format.

import { optionalText, recordOf } from "#common/json.ts"
import type { RenamedFile } from "#renderer/platform/event/tool.ts"

/**
 * Fields are undefined when the output doesn't tell them, so callers must check each one.
 */
interface CreatedResource {
  /** Not validated. */
  docType: unknown
  projectID: string | undefined
  documentID: string | undefined
  renamedFile: RenamedFile | undefined
}

/**
 * For these operations a bare `id` at the top of the answer is the project's own.
 */
const PROJECT_CREATIONS = ["latex.create", "writing.project_create", "orrinford.create"]

/**
 * Looks for an explicit ID first, then for a nested object, then for a bare `id`. For
 * `latex.create` with `{ data: { id: "p" } }` the project is `p` and the document stays undefined.
 */
export function createdResource(operation: string | undefined, output: unknown): CreatedResource {
  const record = payloadOf(output)
  const project = recordOf(record["project"])
  const document = recordOf(record["document"])
  const ownID = (creations: string[]) => (creations.includes(operation ?? "") ? record["id"] : undefined)
  const from = optionalText(record["old_path"])
  const to = optionalText(record["path"])
  // A rename counts only if the answer confirms it with exactly `true`; both paths must be present
  // too.
  const isMoved = operation === "latex.rename_file" && record["renamed"] === true
  return {
    docType: record["doc_type"] ?? document["doc_type"],
    projectID: optionalText(record["project_id"] ?? project["id"] ?? ownID(PROJECT_CREATIONS)),
    documentID: optionalText(record["document_id"] ?? document["id"] ?? ownID(["writing.document_create"])),
    renamedFile: isMoved && from !== undefined && to !== undefined ? { from, to } : undefined
  }
}

/** Some routes wrap their answer in `data`. */
export function payloadOf(output: unknown) {
  // An empty or missing `data` counts as no wrapper, and the output itself is used.
  const data = recordOf(recordOf(output)["data"])
  return Object.keys(data).length > 0 ? data : recordOf(output)
}
