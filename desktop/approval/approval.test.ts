// Smart approval beside the real agent server, whose scripted model asks, and a scripted gateway that judges.

import { existsSync, readFileSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect, vi } from "vitest"
import * as z from "zod/mini"
import type { PermissionRequest } from "#common/permission.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { sh } from "#test/repository.ts"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"
import { createNativeApproval } from "./bridge.ts"

const Asked = z.object({ messages: z.array(z.object({ role: z.string(), content: z.string() })) })

const start = Effect.gen(function* () {
  const cloud = yield* Effect.acquireRelease(
    Effect.promise(() => openCloud()),
    (cloud) => Effect.promise(() => cloud[Symbol.asyncDispose]())
  )
  const gateway = cloud.gatewayEnv.QUORVEL_MODEL_GATEWAY_URL
  const client = yield* Effect.promise(() => signedInClient(cloud, { gateway }))
  const model = yield* startModel
  const server = yield* startServer({ model: model.url, config: { permission: { "*": "ask" } } })
  const session = yield* Effect.promise(() => server.session())
  // What is left to the user would keep its turn waiting.
  yield* Effect.addFinalizer(() => Effect.promise(() => server.request("POST", `/session/${session.id}/abort`)))
  const approval = createNativeApproval({
    client,
    claims: new Set(),
    connection: async () => ({ url: server.address("/").origin, username: "kestrune", password: "" }),
    identity: client.status,
    readPage: async () => undefined
  })
  const place = [session.id, server.project] as const
  const pending = () => server.request<PermissionRequest[]>("GET", "/permission")

  return {
    cloud,
    server,
    approval,
    place,
    pending,
    judged: () => cloud.seen("POST", "/gateway/chat/completions"),
    /** Has the gateway judge by the evidence that it gets. */
    judge: (verdict: (evidence: any) => unknown) =>
      cloud.answer("POST", "/gateway/chat/completions", async ({ json }) => {
        const { messages } = await json(Asked)
        const evidence = JSON.parse(messages[1]!.content)
        const answer = { decision: "approve_once", reason: "ok", requestID: evidence.requestID }
        return {
          choices: [{ message: { content: JSON.stringify({ ...answer, ...Object(await verdict(evidence)) }) } }]
        }
      }),
    /** Has the agent make these calls at once, and gives its requests when all are there, and the end of the turn. */
    async work(...calls: [tool: string, input: object][]) {
      model.say(
        calls.map(([call, input]) => ({ call, with: input })),
        "好。"
      )
      const turn = server.prompt(session, "整理笔记。")
      const isComplete = async () => {
        const found = await pending()
        return found.length === calls.length && found
      }
      const requests = await vi.waitUntil(isComplete, { timeout: 20_000, interval: 50 })
      return { requests, turn }
    }
  }
})

it.live("a harmless command runs after one look of the model, and none that it judges for another request", () =>
  Effect.flatMap(start, ({ server, approval, place, judge, judged, pending, work }) =>
    Effect.promise(async () => {
      writeFileSync(join(server.project, "notes.txt"), "绿地")
      judge(() => ({}))
      expect(await approval.setMode(...place, true)).toEqual({ enabled: true, records: [] })
      const { requests, turn } = await work(["bash", { command: "cat notes.txt" }])
      expect(await approval.review(...place, requests[0]!.id)).toBe(true)
      await turn
      expect(judged().map(({ body }) => body)).toEqual([
        expect.objectContaining({ model: "lite", temperature: 0, max_tokens: 384 })
      ])

      judge(() => ({ requestID: "per_other" }))
      const next = await work(["bash", { command: "cat notes.txt" }])
      await approval.review(...place, next.requests[0]!.id)
      expect(await pending()).toHaveLength(1)
      expect((await approval.state(...place)).records).toEqual([
        { requestID: requests[0]!.id, decision: "approve_once", reason: "ok", applied: true },
        expect.objectContaining({ decision: "ask_user", applied: false, reason: expect.stringContaining("未完成") })
      ])
    })
  )
)
void [existsSync, readFileSync, symlinkSync, sh]
