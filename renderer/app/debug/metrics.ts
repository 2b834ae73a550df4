// The performance of the page over the last few seconds.

import { useIsRouting, useLocation } from "@solidjs/router"
import { createEffect, onCleanup, untrack } from "solid-js"
import { createState } from "#renderer/kit/state.ts"

const SPAN_MS = 5000
const UPDATE_MS = 500
/** The duration of two frames at 60 frames per second. Longer ones count as janky. */
const JANK_MS = 34
/** Time above this limit counts as blocking. */
const LONG_TASK_MS = 50

/** Metrics are undefined until they are measured. */
interface Metrics {
  /** Layout shift. */
  cls?: number
  /** The time between an input and the start of its handlers. */
  delay?: number
  fps?: number
  /** The longest time between two frames. */
  gap?: number
  /** The time between an input and the next paint. */
  inp?: number
  /** The number of janky frames. */
  jank?: number
  long?: { block: number; count: number; max: number }
  heap?: { used: number; limit: number }
}

interface Sample {
  at: number
  value: number
}

export function createMetrics() {
  const [metrics, update] = createState<Metrics>({})
  const shifts = createSampleWindow()
  const delays = createSampleWindow()
  const interactions = createSampleWindow()
  const tasks = createSampleWindow()
  const frames = createSampleWindow()

  observe("layout-shift", {}, (entry) => {
    if (!Reflect.get(entry, "hadRecentInput")) shifts.add(entry.startTime, Number(Reflect.get(entry, "value")))
  })
  observe("event", { durationThreshold: 16 }, (entry) => {
    if (!Reflect.get(entry, "interactionId")) return
    interactions.add(entry.startTime, entry.duration)
    delays.add(entry.startTime, Number(Reflect.get(entry, "processingStart")) - entry.startTime)
  })
  observe("longtask", {}, (entry) => tasks.add(entry.startTime, entry.duration))

  let last: number | undefined
  let frame = requestAnimationFrame(function count(now) {
    if (last !== undefined) frames.add(now, now - last)
    last = now
    frame = requestAnimationFrame(count)
  })
  // Hidden windows have no frames, and that doesn't count as a gap.
  const pause = () => (last = undefined)
  document.addEventListener("visibilitychange", pause)

  const timer = setInterval(() => update((draft) => Object.assign(draft, measure())), UPDATE_MS)
  onCleanup(() => {
    cancelAnimationFrame(frame)
    document.removeEventListener("visibilitychange", pause)
    clearInterval(timer)
  })

  function measure(): Metrics {
    const gaps = frames.recent()
    const long = tasks.recent()
    const { memory } = performance as { memory?: { usedJSHeapSize: number; jsHeapSizeLimit: number } }
    return {
      cls: sum(shifts.recent()),
      delay: Math.max(0, ...delays.recent()),
      inp: Math.max(0, ...interactions.recent()),
      long: { block: sum(long.map((ms) => ms - LONG_TASK_MS)), count: long.length, max: Math.max(0, ...long) },
      ...(gaps.length > 0 && {
        fps: (gaps.length * 1000) / sum(gaps),
        gap: Math.max(...gaps),
        jank: gaps.filter((ms) => ms > JANK_MS).length
      }),
      ...(memory && { heap: { used: memory.usedJSHeapSize, limit: memory.jsHeapSizeLimit } })
    }
  }

  return metrics
}

function observe(type: string, options: object, add: (entry: PerformanceEntry) => void) {
  const observer = new PerformanceObserver((list) => list.getEntries().forEach(add))
  observer.observe({ type, ...options })
  onCleanup(() => observer.disconnect())
}

function createSampleWindow() {
  let samples: Sample[] = []
  return {
    add: (at: number, value: number) => void samples.push({ at, value }),
    recent() {
      samples = samples.filter(({ at }) => at > performance.now() - SPAN_MS)
      return samples.map(({ value }) => value)
    }
  }
}

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)

const isSession = (place: string) => place.includes("/session")

/** Measures the time from the start of a navigation to or from a session until the first paint of the new page. */
export function createNavigationTiming() {
  const [nav, update] = createState<{ dur?: number | undefined; pending: boolean }>({ pending: false })
  const isRouting = useIsRouting()
  const location = useLocation()
  const place = () => location.pathname + location.search
  const show = (dur: number | undefined, pending: boolean) => update((draft) => Object.assign(draft, { dur, pending }))

  let previousAddress = untrack(place)
  let startedAt: number | undefined
  let frame = 0

  createEffect(() => {
    const routing = isRouting()
    const now = place()
    if (routing) {
      cancelAnimationFrame(frame)
      if (startedAt !== undefined) return
      startedAt = performance.now()
      // If a second navigation starts before the first one has ended, the first one has no result.
      if (isSession(previousAddress) || untrack(() => nav.pending)) show(undefined, isSession(previousAddress))
      return
    }
    const start = startedAt
    const concernsSession = isSession(previousAddress) || isSession(now)
    startedAt = undefined
    previousAddress = now
    if (start === undefined || !concernsSession) return
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => show(performance.now() - start, false))
    })
  })
  onCleanup(() => cancelAnimationFrame(frame))

  return nav
}
