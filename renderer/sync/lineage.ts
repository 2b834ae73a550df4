import { type Accessor, createEffect, createMemo, createSignal, onCleanup, untrack } from "solid-js"
import { isTransient } from "#renderer/sync/read/retry.ts"
import { sessionNotFoundError } from "#renderer/sync/session/error.ts"

interface LineageSource<Lineage> {
  peek(id: string): Lineage | undefined
  resolve(id: string): Promise<unknown>
}

/**
 * A session and its root, loaded on demand. Nothing while that runs, or while the connection is lost; any other
 * failure is thrown to the error boundary.
 */
export function createSessionLineage<Lineage>(
  sessionID: Accessor<string>,
  lineage: Accessor<LineageSource<Lineage>>,
  isLost: Accessor<boolean> = () => false
) {
  // A new object for each change, so that the outcome of an earlier request never counts for this one.
  const request = createMemo(() => ({ id: sessionID(), source: lineage() }), undefined, {
    equals: (a, b) => a.id === b.id && a.source === b.source
  })
  const cached = createMemo(() => request().source.peek(request().id))
  const [outcome, setOutcome] = createSignal<{ of: object; failure?: unknown }>()

  createEffect(() => {
    const of = request()
    if (untrack(cached)) return void setOutcome({ of })
    // Asks again when this changes.
    const wasLost = isLost()
    let isStale = false
    onCleanup(() => (isStale = true))
    untrack(() => of.source.resolve(of.id)).then(
      () => isStale || setOutcome({ of }),
      (failure: unknown) => isStale || (wasLost && isTransient(failure)) || setOutcome({ of, failure })
    )
  })

  const known = createMemo(() => {
    if (cached() || outcome()?.of !== request()) return cached()
    throw outcome()?.failure ?? sessionNotFoundError(request().id)
  })
  return known
}
