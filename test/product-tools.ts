// A conversation in the real server, whose scripted model calls the plugin's tools.

import { Effect } from "effect"
import { expect, vi } from "vitest"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import type { QuestionRequest } from "#common/records/question.ts"
import { startServer, toolResultText } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

export const startProductTools = Effect.fnUntraced(function* (
  environment: Record<string, string>,
  permission: ConfigInfo["permission"] = { "quorvel*": "ask", read: "allow" }
) {
  const model = yield* startModel
  const plugin = [import.meta.resolve("#desktop/plugin/plugin.ts")]
  const server = yield* startServer({ model: model.url, config: { plugin, permission }, environment })
  const session = yield* Effect.promise(() => server.session())

  const next = <Request>(path: string) =>
    vi.waitUntil(async () => (await server.request<Request[]>("GET", path))[0], { timeout: 60_000, interval: 20 })

  /** Makes the model call a tool, and returns the result that the model received. */
  async function call(tool: string, args: object, ...user: (() => Promise<unknown>)[]) {
    model.say({ call: `quorvel_${tool}`, with: args }, "好。")
    const turn = server.prompt(session, "继续。")
    for (const step of user) await step()
    await turn
    const state = await lastCall()
    return state?.status === "completed" ? JSON.parse(state.output) : toolResultText(state)
  }

  async function lastCall() {
    const parts = (await server.messages(session)).flatMap(({ parts }) => parts)
    return parts.findLast((part) => part.type === "tool")?.state
  }

  const asks =
    (permission: string, pattern: string, reply = "once", before?: (request: PermissionRequest) => void) =>
    async () => {
      const request = await next<PermissionRequest>("/permission")
      expect(request).toMatchObject({ permission, patterns: [pattern] })
      before?.(request)
      await server.request("POST", `/permission/${request.id}/reply`, { reply })
    }
  const chooses = (label: string) => async () =>
    server.request("POST", `/question/${(await next<QuestionRequest>("/question")).id}/reply`, { answers: [[label]] })

  return { model, server, session, call, lastCall, asks, chooses }
})
