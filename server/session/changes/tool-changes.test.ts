import { tmpdir } from "node:os"
import { Deferred, Effect } from "effect"
import { expect, test } from "vitest"
import type { Capture } from "#server/project/snapshot/snapshot.ts"
import { watchToolChanges } from "#server/session/changes/tool-changes.ts"
import { whileWaiting } from "#server/tool/watch.ts"

test("notes what is saved while a tool works that has asked the user first", async () => {
  let followed = 0
  const before = { hash: "before", time: 0 } as Capture
  const isFollowed = Deferred.makeUnsafe<void>()
  const { watchTool } = watchToolChanges({
    directory: tmpdir(),
    snapshots: {
      canRevert: () => Effect.succeed(true),
      changedSince: () => Effect.succeed(new Map()),
      followTexts: () =>
        Effect.acquireUseRelease(
          Effect.sync(() => followed++),
          () => Effect.andThen(Deferred.succeed(isFollowed, undefined), Effect.never),
          () => Effect.sync(() => followed--)
        ),
      isEnabled: () => Effect.succeed(true),
      patch: () => Effect.undefined,
      renew: (capture) => Effect.succeed(capture),
      separate: (patch) => Effect.succeed([patch])
    },
    capture: () => Effect.succeed(before),
    startRecording: () => Effect.succeed({ noteSaved: () => Effect.succeed(false), end: () => Effect.void })
  })
  const answer = whileWaiting(Effect.sleep("400 millis"))
  const work = Effect.andThen(answer, Deferred.await(isFollowed))
  await Effect.runPromise(Effect.timeout(watchTool()(work), "3 seconds"))
  await expect.poll(() => followed).toBe(0)
})
