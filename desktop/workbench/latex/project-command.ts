// From what the documents home asks for to the capability that does it.

import * as z from "zod/mini"
import type { ProjectCommand } from "#common/bridge/latex.ts"
import type { CapabilityName } from "#common/cloud/capabilities.ts"

/** The capability's own schema checks the values. */
const commandSchema = z.object({
  product: z.enum(["writing", "latex"]),
  action: z.enum(["create", "rename", "document"])
})

/**
 * Picks the capability by product and action and renames the fields to suit it. For example,
 * "rename" of a "writing" project sends the title as `name`, while "latex" keeps `title`.
 */
export function projectCommand(command: ProjectCommand): { name: CapabilityName; parameters: object } {
  const { product, action } = commandSchema.parse(command)
  const { projectID: project_id, title, engine } = command

  // Handled first, since creating is the one action that works without a project's id.
  if (action === "create") {
    if (product === "writing") return { name: "writing.project_create", parameters: { name: title } }
    if (!engine) throw new Error("请先选择 LaTeX 编译引擎")
    return { name: "latex.create", parameters: { title, engine } }
  }
  // An empty id is refused like a missing one.
  if (!project_id) throw new Error("Project ID is required")
  if (action === "rename") {
    if (product === "writing") return { name: "writing.project_rename", parameters: { project_id, name: title } }
    return { name: "latex.project_rename", parameters: { project_id, title } }
  }
  // Both other actions have returned by now, so this concerns "document", which exists for
  // "writing" alone.
  if (product !== "writing") throw new Error("Unsupported project action")
  return { name: "writing.document_create", parameters: { project_id, title } }
}
