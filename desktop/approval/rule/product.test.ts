/*
 * Checks which calls of the product's own tools `productApproval` recognizes, and as which kind.
 * Each row pairs the permission that was asked for with the tool call behind it; undefined means
 * that no rule covers the pair.
 */
import { expect, test } from "vitest"
import { productApproval } from "#desktop/approval/rule/product.ts"

const project_id = "0b9f6f0e-5c1d-4c58-9d52-3f1d6a7b8c90"
const propose = { operation: "create_latex_file", arguments: { path: "a.tex", content: "" } }
const list = { operation: "list_latex_files", arguments: {} }
const withdraw = { operation: "withdraw_latex_pending_edits", arguments: { batch_id: "native-1" } }
const edit = (...operations: object[]) => ["quorvel_latex_edit", { project_id, operations }] as const
const generate = ["quorvel_action", { name: "writing.image_generate", parameters: { prompt: "流程图" } }] as const
const GENERATE = "quorvel_write metered:writing.image_generate"

// Permission and call have to agree: proposing under the reading permission gets no kind, nor does
// a call that mixes proposing with listing. For images the instruction decides as well, so the
// same call has different results.
test.each<[string, readonly [string, object], string | undefined, string?]>([
  ["quorvel latex:native-read", edit(list), "read"],
  ["quorvel_write latex:native-propose", edit(propose), "latex"],
  ["quorvel latex:native-read", edit(propose), undefined],
  ["quorvel_write latex:native-propose", edit(propose, list), undefined],
  ["quorvel_write latex:native-withdraw", edit(withdraw), undefined],
  ["quorvel_write latex:native-propose", ["other_latex_edit", edit(propose)[1]], undefined],
  [GENERATE, generate, "image", "请配图"],
  [GENERATE, generate, "image", "generate a diagram of the pipeline"],
  [GENERATE, generate, undefined, "不要配图"],
  [GENERATE, generate, undefined, "写摘要"],
  [GENERATE, generate, undefined, "把这张图插入第二节"],
  ["quorvel read:writing.images", ["quorvel_action", { name: "writing.images" }], "read", "把这张图插入第二节"],
  ["quorvel_write write:latex.write", ["quorvel_action", { name: "latex.write" }], undefined, "请配图"]
])("the request %s by the call %j is treated as %s", (asked, [tool, input], kind, instruction = "润色") => {
  // Splits the permission at the space into action and resource, which `productApproval` joins
  // again.
  const [action = "", resource = ""] = asked.split(" ")
  const evidence = { owner: "", directory: "/", turnID: "", instruction, pathsVerified: false }
  const request = { id: "per_1", sessionID: "ses_1", action, resources: [resource] }
  expect(productApproval({ ...evidence, request, operation: { tool, input: { ...input } } })?.kind).toBe(kind)
})
