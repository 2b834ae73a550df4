import { createEffect, createMemo, createSignal, For, on, onCleanup, onMount, untrack } from "solid-js"
import "./reveal.css"

interface TextRevealProps {
  text?: string
  /** A number means milliseconds. */
  duration?: number | string
  /** How far the texts move. A number means pixels. */
  travel?: number | string
  /** The soft edge of the wipe, in percent of the line. */
  edge?: number
  spring?: string
  springSoft?: string
  /** Never becomes narrower, so that its neighbours don't move. The default is true. */
  growOnly?: boolean
  /** Fills its container and truncates the text. */
  truncate?: boolean
  class?: string
}

/** A line that wipes from one text to the next. Text that only grows, as in a stream, is appended without animation. */
export function TextReveal(props: TextRevealProps) {
  const text = createMemo(() => props.text ?? "")
  // Each replacement renders a new line, whose elements run their animations once.
  const [line, setLine] = createSignal<{ leaving?: string }>({})
  createEffect(
    on(
      text,
      (now, before) => before !== undefined && !(before && now.startsWith(before)) && setLine({ leaving: before })
    )
  )

  const [widest, setWidest] = createSignal(0)
  let track!: HTMLSpanElement
  onMount(() => {
    // Set in the next frame: resizing inside the observer's callback is reported as an error.
    const observer = new ResizeObserver(([entry]) =>
      requestAnimationFrame(() => setWidest(Math.max(untrack(widest), entry?.contentRect.width ?? 0)))
    )
    observer.observe(track)
    onCleanup(() => observer.disconnect())
  })

  return (
    <span
      data-component="text-reveal"
      data-truncate={props.truncate ?? false}
      class={props.class}
      aria-label={text()}
      style={{
        "--text-reveal-duration": withUnit(props.duration ?? 450, "ms"),
        "--text-reveal-travel": withUnit(props.travel ?? 0, "px"),
        "--text-reveal-edge": `${props.edge ?? 17}%`,
        "--text-reveal-spring": props.spring,
        "--text-reveal-spring-soft": props.springSoft,
        width: props.truncate || props.growOnly === false || !widest() ? undefined : `${widest()}px`
      }}
    >
      <span ref={track} data-slot="text-reveal-track">
        <For each={[line()]}>
          {({ leaving }) => (
            <span
              data-slot="text-reveal-line"
              data-leaving={leaving}
              onAnimationEnd={(event) => event.currentTarget.removeAttribute("data-leaving")}
            >
              <span data-slot="text-reveal-entering">{text() || "\u00a0"}</span>
            </span>
          )}
        </For>
      </span>
    </span>
  )
}

const withUnit = (value: number | string, unit: string) => (typeof value === "number" ? `${value}${unit}` : value)
