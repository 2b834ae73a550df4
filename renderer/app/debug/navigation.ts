import { useIsRouting, useLocation } from "@solidjs/router"
import { createEffect, onCleanup, untrack } from "solid-js"
import { createState } from "#renderer/kit/state.ts"

const isSession = (place: string) => place.includes("/session")

/** Measures the time from the start of a navigation to or from a session until the first paint of the new page. */
export function createNavigationTiming() {
  const [nav, update] = createState<{ dur?: number | undefined; pending: boolean }>({ pending: false })
  const [isRouting, location] = [useIsRouting(), useLocation()]
  const place = () => location.pathname + location.search
  const show = (dur: number | undefined, pending: boolean) => update((draft) => Object.assign(draft, { dur, pending }))

  let left = untrack(place)
  let startedAt: number | undefined
  let frame = 0

  createEffect(() => {
    const [routing, now] = [isRouting(), place()]
    if (routing) {
      cancelAnimationFrame(frame)
      if (startedAt !== undefined) return
      startedAt = performance.now()
      // If a second navigation starts before the first one has ended, the first one has no result.
      if (isSession(left) || untrack(() => nav.pending)) show(undefined, isSession(left))
      return
    }
    const [start, concernsSession] = [startedAt, isSession(left) || isSession(now)]
    startedAt = undefined
    left = now
    if (start === undefined || !concernsSession) return
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => show(performance.now() - start, false))
    })
  })
  onCleanup(() => cancelAnimationFrame(frame))

  return nav
}
