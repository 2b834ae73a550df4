import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { afterEarlierEdits } from "#server/session/tool/order.ts"

it.live("a call waits for the edits before it, also if they fail, and for nothing else", () =>
  Effect.gen(function* () {
    const inOrder = afterEarlierEdits()
    const ended: string[] = []
    const call = (tool: string, millis: number, end: Effect.Effect<void, string> = Effect.void) =>
      Effect.sleep(millis).pipe(
        Effect.andThen(Effect.sync(() => ended.push(tool))),
        Effect.andThen(end),
        inOrder(tool),
        Effect.exit
      )
    const calls = [call("bash", 90), call("write", 60, Effect.fail("no")), call("edit", 30), call("read", 0)]
    yield* Effect.all(calls, { concurrency: "unbounded" })
    assert.deepStrictEqual(ended, ["edit", "write", "read", "bash"])
  })
)
