// Decides which part of the workbench a tool call belongs to, and whether the workbench shows it.

import type { JsonRecord } from "#common/json.ts"
import type { ToolModule } from "#renderer/platform/event/tool.ts"
import { argumentsOf, firstText, isNavigation, operationsOf } from "#renderer/workbench/tool/call.ts"

type Rule = readonly [names: RegExp, module: ToolModule]

/**
 * Matched against the name of the tool. General tools such as quorvel_action match nothing here
 * and are sorted by BY_CAPABILITY instead.
 */
const BY_TOOL: Rule[] = [
  [/^quorvel_(lambrek|word|ppt)_|^quorvel_writing_(image|import)$/, "writing"],
  [/^quorvel_latex_(create|edit|tools|import)$/, "latex"],
  [/^quorvel_review(_upload(_progress)?)?$/, "review"],
  [/^quorvel_(knowledge(_upload)?|documents|content|search)$/, "knowledge"]
]

/**
 * These patterns fix only the start, so they accept a capability such as "latex.write" as well as
 * a bare group such as "latex".
 */
const BY_CAPABILITY: Rule[] = [
  [/^writing/, "writing"],
  [/^latex/, "latex"],
  [/^orrinford/, "review"],
  [/^(knowledge|grants|journals)/, "knowledge"]
]

/**
 * The writing agent is handled first because its module depends on the editor in its input, not on
 * its name. For other tools a non-blank `name` hides `group`: an unknown name together with the
 * group "latex" ends up in "question", the module for everything that matches no rule.
 */
export function toolPanel(tool: string, input: JsonRecord): ToolModule {
  if (tool === "quorvel_writing_agent") return input["editor_type"] === "latex" ? "latex" : "writing"
  return moduleOf(BY_TOOL, tool) ?? moduleOf(BY_CAPABILITY, firstText(input["name"], input["group"])) ?? "question"
}

export const WRITING_CREATIONS = new Set(["quorvel_lambrek_create", "quorvel_word_create"])
export const IMPORTS = new Set(["quorvel_review_upload", "quorvel_writing_import", "quorvel_latex_import"])
/** Uploads open no panel, but make the lists of the knowledge base reload. */
export const UPLOADS = new Set(["quorvel_knowledge_upload", "quorvel_upload"])

/**
 * Includes the two exported sets, so a tool that is added to one of them also reveals the
 * workspace. UPLOADS is left out on purpose of its own comment: those calls open no panel.
 */
const REVEALING_TOOLS = new Set(["quorvel_latex_create", "quorvel_ppt_edit", ...WRITING_CREATIONS, ...IMPORTS])
const REVEALING_REVIEWS = new Set<unknown>(["evaluate", "verify", "language_check", "translate"])
const REVEALING_CAPABILITIES = new Set<unknown>([
  "writing.project_create",
  "writing.project_rename",
  "writing.document_create",
  "writing.image_import",
  "writing.image_insert",
  "latex.image_import",
  "latex.create",
  "latex.project_rename",
  "latex.create_file",
  "latex.rename_file",
  "latex.delete_file",
  "latex.restore_file",
  "latex.set_main",
  "latex.write",
  "latex.accept",
  "latex.reject",
  "latex.compile",
  "orrinford.create",
  "orrinford.evaluate",
  "orrinford.verify",
  "orrinford.language_check",
  "orrinford.translate"
])

/** Calls that only read don't change what the user sees. */
export function revealsWorkspace(tool: string, input: JsonRecord) {
  switch (tool) {
    case "quorvel_latex_edit":
      // One suitable step is enough. Steps without a name are ignored, a navigation step counts
      // even if its effect is "read", and a step with an unknown effect counts as a change.
      return operationsOf(input).some((step) => step.name !== "" && (step.effect !== "read" || isNavigation(step)))
    case "quorvel_writing_agent":
      // Outside the LaTeX editor the agent needs a document id, since without one there is no
      // existing document to show.
      return input["editor_type"] === "latex" || firstText(argumentsOf(input)["document_id"]) !== undefined
    case "quorvel_review":
      return REVEALING_REVIEWS.has(input["operation"])
    case "quorvel_action":
      return REVEALING_CAPABILITIES.has(input["name"])
    default:
      return REVEALING_TOOLS.has(tool)
  }
}

/**
 * The first matching rule wins. A missing name becomes "", which none of the patterns matches. The
 * patterns must not get the g flag, because `test` would then remember its position between calls.
 */
const moduleOf = (rules: Rule[], name = "") => rules.find(([names]) => names.test(name))?.[1]
