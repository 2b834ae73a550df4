/*
 * Serves the agent's LaTeX operations over HTTP: one route returns the catalog, the other runs a
 * batch of operations on one project. The batch is validated first, then the project and the
 * shared services are combined into the workspace that execute receives. Input that fails the
 * schema is answered with a result object, and errors from the project lookup or the execution are
 * turned into one by refusalOf.
 */
import { randomUUID } from "node:crypto"
import * as z from "zod/mini"
import { messageText } from "#common/native/message-text.ts"
import { latexOperationsSchema } from "#desktop/cloud/latex/native-schema.ts"
import { MEBIBYTE } from "#desktop/local/http/body.ts"
import { route } from "#desktop/local/http/route.ts"
import type { Latex } from "#desktop/local/latex/latex.ts"
import { CATALOG, execute, refusalOf } from "#desktop/local/latex/native/request.ts"
import type { Compiles } from "#desktop/local/latex/native/workspace.ts"
import { createMatches } from "#desktop/local/latex/native/workspace.ts"
import { PROJECT } from "#desktop/local/latex/projects/routes.ts"

const MAX_REQUEST_BYTES = 32 * MEBIBYTE
/** Leaves room for the rest of the response, which must stay below the 40,000 bytes of a tool result. */
const RESULTS_BYTES = 30_000

const Request = z.object({
  request_id: z.optional(z.string().check(z.regex(/^[\w-]{1,128}$/))),
  active_path: z.nullish(z.string()),
  operations: latexOperationsSchema
})

export function nativeRoutes(latex: Latex, compiles: Compiles) {
  // Created once for all requests, so that a match_id from one search still resolves in a later
  // request.
  const matches = createMatches()
  return [
    route("GET", "/latex/native-tools", () => ({ version: 1, approval: "project_review", operations: CATALOG })),

    route("POST", `${PROJECT}/native-tools`, async ({ params, json }) => {
      const request = z.safeParse(Request, await json(z.unknown(), MAX_REQUEST_BYTES))
      if (!request.success) {
        const issues = request.error.issues.map(({ path, message }) => ({ path: path.join("."), message }))
        return { ok: false, code: "invalid", message: messageText("local.badArguments"), details: { issues } }
      }
      const { request_id = randomUUID(), active_path, operations } = request.data
      try {
        const project = latex.projects.get(params.id)
        // An even share per operation: three operations get 10,000 bytes each.
        const budgetBytes = RESULTS_BYTES / operations.length
        const workspace = { ...latex, project, compiles, matches, activePath: active_path || undefined, budgetBytes }
        // Without await, a rejection would bypass the catch below.
        return await execute(workspace, request_id, operations)
      } catch (error) {
        return refusalOf(error)
      }
    })
  ]
}
