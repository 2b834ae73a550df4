// Writes the greeting stroke by stroke. Stops after a few repetitions, so that an idle screen uses no CPU.

import { createEffect, createSignal, For, on, onCleanup, Show } from "solid-js"
import { flag } from "#renderer/kit/part.ts"
import type { WritingPlan } from "#renderer/workbench/welcome/plan.ts"
import "./greeting.css"

/**
 * The finished text stays this long before the fade. The timer and the CSS variable on the span
 * both use it, so they stay in step.
 */
const HOLD_SECONDS = 2.4
const FADE_SECONDS = 0.6
/**
 * Counts the repetitions after the first writing, so 2 means that the text is written three times
 * in all.
 */
const REPLAYS = 2

export function WrittenGreeting(props: { plan: WritingPlan }) {
  const writing = createReplays(() => props.plan.writeSeconds + HOLD_SECONDS + FADE_SECONDS)
  return (
    // `keyed` creates new elements, which restarts their animations.
    <Show when={writing()} keyed>
      {({ replaysLeft }) => (
        <span
          data-component="written-greeting"
          data-fading={flag(replaysLeft > 0)}
          aria-hidden="true"
          style={{
            "--qv-welcome-fade": `${props.plan.writeSeconds + HOLD_SECONDS}s`,
            "--fade-duration": `${FADE_SECONDS}s`
          }}
        >
          <For each={props.plan.glyphs}>
            {(strokes) => (
              <svg viewBox="0 -124 1024 1024">
                <For each={strokes}>
                  {(stroke) => (
                    <path
                      d={stroke.d}
                      pathLength="1"
                      style={{
                        "clip-path": `path("${stroke.outline}") view-box`,
                        "animation-delay": `${stroke.delay}s`,
                        "animation-duration": `${stroke.duration}s`
                      }}
                    />
                  )}
                </For>
              </svg>
            )}
          </For>
        </span>
      )}
    </Show>
  )
}

/** Emits a new object for each repetition, and starts over when the window becomes visible again. */
function createReplays(seconds: () => number) {
  // Read once, when the component is created. With reduced motion there is no timer and no
  // listener, and the text is written a single time.
  const isMotionReduced = matchMedia("(prefers-reduced-motion: reduce)").matches
  const [writing, setWriting] = createSignal({ replaysLeft: isMotionReduced ? 0 : REPLAYS })
  if (isMotionReduced) return writing

  // Setting the signal runs this effect again, which schedules the next step: 2, 1, 0, then no
  // timer. A change of plan restarts the wait with the new duration.
  createEffect(
    on([writing, seconds], ([{ replaysLeft }, duration]) => {
      if (replaysLeft === 0) return
      const timer = setTimeout(() => setWriting({ replaysLeft: replaysLeft - 1 }), duration * 1000)
      // Runs before each new run of the effect as well as on disposal, so at most one timer is
      // pending.
      onCleanup(() => clearTimeout(timer))
    })
  )
  // The event also fires when the window is hidden, which `||` skips. A new object differs from
  // the old one even with an equal count, so the writing restarts in any case.
  const startOver = () => document.hidden || setWriting({ replaysLeft: REPLAYS })
  document.addEventListener("visibilitychange", startOver)
  onCleanup(() => document.removeEventListener("visibilitychange", startOver))
  return writing
}
