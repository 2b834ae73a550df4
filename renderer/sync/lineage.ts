import { type Accessor, createEffect, createMemo, createSignal, onCleanup, untrack } from "solid-js"
import { isTransient } from "#renderer/sync/read/retry.ts"
import { sessionNotFoundError } from "#renderer/sync/session/error.ts"

interface LineageSource<Lineage> {
  peek(id: string): Lineage | undefined
  resolve(id: string): Promise<unknown>
}

/**
 * Returns a session and its root, and loads them if necessary. Undefined while they are loading, and while the
 * connection is lost. Any other error is thrown, for the error boundary.
 */
export function createSessionLineage<Lineage>(
  sessionID: Accessor<string>,
  lineage: Accessor<LineageSource<Lineage>>,
  isLost: Accessor<boolean> = () => false
) {
  // Each change creates a new object, which tells the outcomes of earlier requests apart.
  const request = createMemo(() => ({ id: sessionID(), source: lineage() }), undefined, {
    equals: (a, b) => a.id === b.id && a.source === b.source
  })
  const cached = createMemo(() => request().source.peek(request().id))
  const [outcome, setOutcome] = createSignal<{ target: object; failure?: unknown }>()

  createEffect(() => {
    const target = request()
    if (untrack(cached)) return void setOutcome({ target })
    // Tracked, so that the session is loaded again after the connection is restored.
    const wasLost = isLost()
    let isStale = false
    onCleanup(() => (isStale = true))
    untrack(() => target.source.resolve(target.id)).then(
      () => isStale || setOutcome({ target }),
      (failure: unknown) => isStale || (wasLost && isTransient(failure)) || setOutcome({ target, failure })
    )
  })

  const known = createMemo(() => {
    if (cached() || outcome()?.target !== request()) return cached()
    throw outcome()?.failure ?? sessionNotFoundError(request().id)
  })
  return known
}
