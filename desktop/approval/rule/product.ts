// Rules for the product's own tools. Their effects are known, so they can be approved without a model.

import { isUUID, optionalText, recordOf, textOf } from "#common/json.ts"
import { nativeEffectOf } from "#common/latex/native-operations.ts"
import type { ApprovalEvidence } from "#desktop/approval/evidence/evidence.ts"
import { ecosystemRequest } from "#desktop/cloud/capability/build.ts"
import { latexOperationsSchema } from "#desktop/cloud/latex/native-schema.ts"

interface ProductCandidate {
  /**
   * "latex" are proposed edits, which are accepted immediately. "project-read" and "import" are allowed only for the
   * open project.
   */
  kind: "read" | "latex" | "image" | "project-read" | "import"
  projectID?: string | undefined
}

/**
 * Allows any number of filler words between the refusal and the image word: `不要再自动配图` is read as
 * 不要, 再, 自动, 配图. A match here outweighs a request for an image in the same instruction.
 */
const REFUSES_IMAGE = [
  /(不要|无需|不用|禁止|别|不必)\s*((再|自动|额外|给我|帮我|自行)\s*)*(生图|配图|插图|生成|画图)/,
  /\b(no|without|do not|don't)\s+((any|a|an|the|automatically|generate|add|include|draw|create)\s+)*(image|illustration|diagram|picture)s?\b/i
]

/**
 * The first pattern needs the word as a clause of its own, as in `润色，配图。`. The others need words
 * of asking or making close to it. The bounded gaps keep a verb from being joined to an image word
 * far behind it.
 */
const REQUESTS_IMAGE = [
  /(^|[，。；\n])\s*(生图|配图|插图)\s*([，。；\n]|$)/,
  /(请|帮我|并|同时|顺便|需要|想要|给.{0,16})(做个|加个|加上)?(生图|配图|插图)/,
  /画[一张个图]|(生成|绘制).{0,12}(图片|插画|示意图|流程图)/,
  /(插入|加上|添加|放入|[配加][一几两三多][张幅]).{0,12}(图|插画)/,
  /[把将].{0,12}(图|插画)片?(插入|添加|放入|加)/,
  /\b(generate|create|draw|add|insert|include|make)\b.{0,45}\b(image|illustration|diagram|picture|figure)s?\b/i
]

const EXISTING_IMAGE = [
  /(这张|那张|已有|现有|之前生成的|刚生成的|上传的).{0,12}(图|插画)/,
  /\b(existing|uploaded|previously generated)\b.{0,18}\b(image|picture|figure)\b/i
]

/**
 * Recognizes a call only if the requested permission is the one that belongs to the tool.
 * Undefined means that no rule here covers the request; it isn't a denial.
 */
export function productApproval({ request, operation, instruction }: ApprovalEvidence): ProductCandidate | undefined {
  const [resource, ...others] = request.resources
  // The rules below look at a single resource, so with several of them the others would go
  // unchecked.
  if (!operation || !resource || others.length > 0) return undefined
  const { tool, input } = operation
  const permission = `${request.action} ${resource}`
  switch (tool) {
    case "quorvel_latex_current":
      return permission === "quorvel latex:current" ? { kind: "read" } : undefined
    case "quorvel_latex_tools":
      return permission === "quorvel latex:tools" ? { kind: "read" } : undefined
    case "quorvel_latex_edit":
      return latexCandidate(permission, input)
    case "quorvel_action":
      return actionCandidate(permission, textOf(input["name"]), input["parameters"], instruction)
  }
  return undefined
}

function latexCandidate(permission: string, input: unknown): ProductCandidate | undefined {
  const { project_id: projectID, operations } = recordOf(input)
  const parsed = latexOperationsSchema.safeParse(operations)
  if (!parsed.success || !isUUID(projectID)) return undefined
  const effects = new Set(parsed.data.map(({ operation }) => nativeEffectOf(operation)))
  // Proposing and listing in one call gives two effects, which neither permission below covers. An
  // empty set ends here too.
  if (effects.size !== 1) return undefined
  if (permission === "quorvel latex:native-read" && effects.has("read")) return { kind: "read", projectID }
  if (permission === "quorvel_write latex:native-propose" && effects.has("proposal"))
    return { kind: "latex", projectID }
  return undefined
}

function actionCandidate(permission: string, name: string, parameters: unknown, instruction: string) {
  const kind = actionKind(permission, name, instruction)
  const projectID = optionalText(recordOf(parameters)["project_id"])
  const needsProject = kind === "project-read" || kind === "import"
  // Missing parameters are checked as an empty object, so a tool that needs none can be called
  // without them. The kinds bound to a project end here if they name no project, because it
  // couldn't be compared with the open one.
  if (!kind || (needsProject && !projectID) || !hasValidParameters(name, parameters ?? {})) return undefined
  return { kind, projectID }
}

function actionKind(permission: string, name: string, instruction: string): ProductCandidate["kind"] | undefined {
  // Reading a project has nothing to do with images, so this comes before the check of the
  // instruction.
  if (["latex.project", "latex.files", "latex.read"].includes(name) && permission === `quorvel read:${name}`)
    return "project-read"
  if (!imageRequested(instruction)) return undefined
  switch (permission) {
    case "quorvel_write metered:writing.image_generate":
      // `把这张图插入第二节` asks for an image but means an existing one, so generating gets no kind here,
      // while listing the images below is still recognized.
      return name === "writing.image_generate" && !mentionsExistingImage(instruction) ? "image" : undefined
    case "quorvel read:writing.images":
      return name === "writing.images" ? "read" : undefined
    case "quorvel_write write:latex.image_import":
      return name === "latex.image_import" ? "import" : undefined
  }
  return undefined
}

function hasValidParameters(name: string, parameters: unknown) {
  try {
    // Only whether a request can be built matters here; the result is dropped.
    return Boolean(ecosystemRequest(name, parameters))
  } catch {
    // The tool itself tells the agent what is wrong with the parameters.
    return false
  }
}

/**
 * The patterns have no `g` flag, so `test` keeps no position between calls and the shared
 * constants can be reused.
 */
const matches = (patterns: readonly RegExp[], text: string) => patterns.some((pattern) => pattern.test(text))

/** Returns whether the user has asked for an image. */
const imageRequested = (instruction: string) =>
  !matches(REFUSES_IMAGE, instruction) && matches(REQUESTS_IMAGE, instruction)

/** Returns whether the user means an existing image, which must not be generated again. */
const mentionsExistingImage = (instruction: string) => matches(EXISTING_IMAGE, instruction)
