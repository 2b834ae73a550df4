// Watches a folder recursively, through the file watcher of the operating system.

import { access, readdir } from "node:fs/promises"
import type ParcelWatcher from "@parcel/watcher"
import { Effect, Latch, Schedule } from "effect"
import type { Event, EventData } from "#common/records/event.ts"

export type Change = EventData<typeof Event.FileChanged>

const backends: Partial<Record<NodeJS.Platform, ParcelWatcher.BackendType>> = {
  win32: "windows",
  darwin: "fs-events",
  linux: "inotify"
}
const kinds = { create: "add", update: "change", delete: "unlink" } as const

/** Runs until it is interrupted. */
export const watchTree = Effect.fnUntraced(function* (
  directory: string,
  ignore: string[],
  report: (change: Change) => void
) {
  const { platform } = process
  const backend = backends[platform]
  if (backend === undefined) return yield* Effect.logError("watcher backend not supported", { directory, platform })
  const { default: native } = yield* Effect.tryPromise(() => import("@parcel/watcher"))
  yield* Effect.logInfo("watcher backend", { directory, platform, backend })

  // If a whole tree appears at once (unpacked, moved, checked out), inotify watches only its top folder. If a folder is
  // renamed and gets its old name back, inotify watches only its contents. Both are fixed by subscribing again.
  const mustResubscribe = Latch.makeUnsafe()
  let isGone = false
  const onBatch: ParcelWatcher.SubscribeCallback = (_error, batch) => {
    for (const { path, type } of batch ?? []) {
      report({ file: path, event: kinds[type] })
      if (path === directory && type === "delete") {
        isGone = true
        mustResubscribe.openUnsafe()
      }
      if (backend !== "inotify" || type !== "create") continue
      void hasSubfolders(path).then((has) => has && mustResubscribe.openUnsafe())
    }
  }

  while (true) {
    yield* Effect.retry(
      Effect.tryPromise(() => access(directory)),
      Schedule.spaced("1 second")
    )
    mustResubscribe.closeUnsafe()
    const subscribing = Effect.sync(() => native.subscribe(directory, onBatch, { ignore, backend }))
    yield* Effect.acquireUseRelease(
      subscribing,
      (subscription) =>
        Effect.gen(function* () {
          yield* Effect.timeout(
            Effect.tryPromise(() => subscription),
            "10 seconds"
          )
          if (isGone) report({ file: directory, event: "add" })
          isGone = false
          yield* mustResubscribe.await
          // Changes between two subscriptions are missed, so programs get time to finish writing. If the folder is
          // gone, we unsubscribe at once: the native package can't end a watch whose folders were deleted under another
          // name.
          if (!isGone) yield* Effect.sleep("1 second")
        }),
      unsubscribe
    )
  }
})

/** Unsubscribes, also if the subscription is still being set up. Callers don't wait long for that. */
const unsubscribe = (subscription: Promise<ParcelWatcher.AsyncSubscription>) =>
  Effect.tryPromise(async () => (await subscription).unsubscribe()).pipe(Effect.timeout("1 second"), Effect.ignore)

const hasSubfolders = (path: string) =>
  readdir(path, { withFileTypes: true }).then(
    (entries) => entries.some((entry) => entry.isDirectory()),
    () => false
  )
