import { createStore, produce, reconcile, unwrap } from "solid-js/store"

export type State<T> = readonly [state: Readonly<T>, update: (change: (draft: T) => void) => void]

/** Code after `update` reads the new values at once, and the page renders all of them as one change. */
export function createState<T extends object>(initial: T): State<T> {
  const [state, set] = createStore(snapshot(initial))
  return [state, (change) => set(produce(change))]
}

/** Returns a plain copy, to be stored, passed on or sent over the bridge. */
export const snapshot = <T>(value: T): T => structuredClone(unwrap(value))

/** Inside `update`: makes `known` equal to `next` in place, so that only the differences are rendered again. */
export const overwrite = <T extends object>(known: T, next: T) => void reconcile(next)(unwrap(known))
