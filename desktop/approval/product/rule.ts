// The product's own calls whose effect is known, and which need nobody's judgement.

import { isUUID } from "#common/json.ts"
import { nativeEffectOf } from "#common/latex/native-operations.ts"
import { latexOperationsSchema } from "#common/latex/native-schema.ts"
import type { ApprovalEvidence } from "#desktop/approval/evidence/evidence.ts"
import { imageRequested, speaksOfExistingImage } from "#desktop/approval/product/instruction.ts"
import { recordOf, textOf } from "#desktop/cloud/answer.ts"
import { ecosystemRequest } from "#desktop/cloud/capability/build.ts"

interface ProductCandidate {
  /** "latex": edits that are then accepted. The last two only for the project that the user has open. */
  kind: "read" | "latex" | "image" | "project-read" | "import"
  projectID?: string | undefined
}

/**
 * Recognizes a call only if the tool and the requested permission fit together. The result is
 * undefined when no rule here applies, which includes requests for several resources.
 */
export function productApproval({ request, operation, instruction }: ApprovalEvidence): ProductCandidate | undefined {
  const [resource, ...others] = request.resources
  if (!operation || !resource || others.length > 0) return undefined
  const { tool, input } = operation
  // Joins action and resource for one comparison: "quorvel" and "latex:current" give "quorvel
  // latex:current".
  const asked = `${request.action} ${resource}`
  switch (tool) {
    case "quorvel_latex_current":
      return asked === "quorvel latex:current" ? { kind: "read" } : undefined
    case "quorvel_latex_tools":
      return asked === "quorvel latex:tools" ? { kind: "read" } : undefined
    case "quorvel_latex_edit":
      return latexCandidate(asked, input)
    case "quorvel_action":
      return actionCandidate(asked, textOf(input["name"]) ?? "", input["parameters"], instruction)
  }
  return undefined
}

function latexCandidate(asked: string, input: unknown): ProductCandidate | undefined {
  const { project_id: projectID, operations } = recordOf(input)
  const parsed = latexOperationsSchema.safeParse(operations)
  if (!parsed.success || !isUUID(projectID)) return undefined
  // All operations must have the same effect. A read together with a proposal gives a set of two,
  // and an empty list gives none, so neither is recognized.
  const effects = new Set(parsed.data.map(({ operation }) => nativeEffectOf(operation)))
  if (effects.size !== 1) return undefined
  // The permission must also match the effect, so edits can't pass under the permission to read.
  if (asked === "quorvel latex:native-read" && effects.has("read")) return { kind: "read", projectID }
  if (asked === "quorvel_write latex:native-propose" && effects.has("proposal")) return { kind: "latex", projectID }
  return undefined
}

function actionCandidate(asked: string, name: string, given: unknown, instruction: string) {
  const kind = actionKind(asked, name, instruction)
  const projectID = textOf(recordOf(given)["project_id"])
  const needsProject = kind === "project-read" || kind === "import"
  // Missing parameters are tried as an empty object, so calls that need none can still be
  // accepted.
  if (!kind || (needsProject && !projectID) || !isAccepted(name, given ?? {})) return undefined
  return { kind, projectID }
}

function actionKind(asked: string, name: string, instruction: string): ProductCandidate["kind"] | undefined {
  if (["latex.project", "latex.files", "latex.read"].includes(name) && asked === `quorvel read:${name}`)
    return "project-read"
  // Reading a project, above, needs no wish for a picture, but everything below does. "Insert the
  // uploaded image" passes here and allows the import, but not a new picture, because it speaks of
  // an existing one.
  if (!imageRequested(instruction)) return undefined
  switch (asked) {
    case "quorvel_write metered:writing.image_generate":
      return name === "writing.image_generate" && !speaksOfExistingImage(instruction) ? "image" : undefined
    case "quorvel read:writing.images":
      return name === "writing.images" ? "read" : undefined
    case "quorvel_write write:latex.image_import":
      return name === "latex.image_import" ? "import" : undefined
  }
  return undefined
}

/**
 * Builds the request only to see whether that works, and drops the result. Parameters that make it
 * throw lead to no candidate.
 */
function isAccepted(name: string, parameters: unknown) {
  try {
    return Boolean(ecosystemRequest(name, parameters))
  } catch {
    // The tool tells the agent what is wrong with them.
    return false
  }
}
