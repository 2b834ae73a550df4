import { createEffect, createSignal, on, onCleanup, untrack } from "solid-js"

interface SpringOptions {
  /** Seconds until the movement looks finished. */
  visualDuration?: number
  /** A spring with 0 never overshoots. */
  bounce?: number
  /** If given, these options replace the two above. */
  stiffness?: number
  damping?: number
  mass?: number
  /** The initial velocity, in units per second. */
  velocity?: number
}

/** Returns a number that follows `target` like a spring. It jumps when `snapKey` changes, and idles at rest. */
export function useSpring(
  target: () => number,
  options: SpringOptions | (() => SpringOptions) = {},
  snapKey?: () => unknown
) {
  const current = () => (typeof options === "function" ? options() : options)
  let position = untrack(target)
  let velocity = untrack(current).velocity ?? 0
  let frame: number | undefined
  const [value, setValue] = createSignal(position)

  function stopAt(at: number) {
    position = at
    velocity = 0
    setValue(at)
  }

  function advance(goal: number, since: number) {
    frame = requestAnimationFrame((now) => {
      const { stiffness, damping } = normalizeOptions(current())
      // Steps of one millisecond are stable however late the frame is. After a second, every spring has settled.
      for (let step = Math.min(now - since, 1000); step >= 1; step--) {
        velocity += (stiffness * (goal - position) - damping * velocity) / 1000
        position += velocity / 1000
      }
      if (Math.abs(goal - position) < 0.001 && Math.abs(velocity) < 0.01) return stopAt(goal)
      advance(goal, now)
      setValue(position)
    })
  }

  createEffect(
    on([target, () => snapKey?.()], ([goal, key], before) => {
      onCleanup(() => frame && cancelAnimationFrame(frame))
      const shouldSnap = !before || key !== before[1] || matchMedia("(prefers-reduced-motion: reduce)").matches
      if (!shouldSnap) advance(goal, performance.now())
      else if (before || goal !== position) stopAt(goal)
    })
  )

  return value
}

/** Converts the options to those of a spring with a mass of one. */
function normalizeOptions({ visualDuration = 0.3, bounce = 0, stiffness, damping, mass = 1 }: SpringOptions) {
  const frequency = stiffness ? Math.sqrt(stiffness / mass) : (2 * Math.PI) / (Math.max(visualDuration, 0.02) * 1.2)
  return { stiffness: frequency ** 2, damping: damping ? damping / mass : 2 * Math.max(0.05, 1 - bounce) * frequency }
}
