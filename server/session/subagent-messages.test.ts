import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { StoredMessage } from "#common/records/message.ts"
import { withSubagents } from "#server/session/subagent-messages.ts"

it.effect("changes that an earlier version recorded twice, for a subagent and its caller, count once", () =>
  Effect.gen(function* () {
    const old = { type: "patch", hash: "a", files: [] }
    const now = { ...old, time: { start: 1, end: 2 } }
    const written = [{ info: { time: { created: 1 } }, parts: [old, now] }] as unknown as readonly StoredMessage[]
    const messagesWith = (background: boolean) => {
      const state = { status: "completed", time: { start: 1 }, metadata: { sessionId: "ses_1", background } }
      const caller = { info: {}, parts: [{ type: "tool", tool: "task", state }] } as unknown as StoredMessage
      return Effect.map(
        withSubagents(() => Effect.succeed(written), [caller]),
        (all) => all.at(-1)?.parts
      )
    }
    assert.deepStrictEqual([yield* messagesWith(false), yield* messagesWith(true)] as unknown, [[now], [old, now]])
  })
)
