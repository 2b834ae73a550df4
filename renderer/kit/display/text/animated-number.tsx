import { createEffect, createMemo, createSignal, Index, on, untrack } from "solid-js"
import "./animated-number.css"

/** A number whose digits roll up when it grows and down when it shrinks. */
export function AnimatedNumber(props: { value: number; class?: string }) {
  const roundedValue = createMemo(() => (Number.isFinite(props.value) ? Math.max(0, Math.round(props.value)) : 0))
  const direction = createMemo(on(roundedValue, (now, before) => (now < (before ?? now) ? -1 : 1)))
  // In reverse order, so that the last digits keep their elements when the number gains a digit.
  const digits = createMemo(() => Array.from(String(BigInt(roundedValue())), Number).toReversed())
  return (
    <span data-component="animated-number" class={props.class}>
      <span class="sr-only">{roundedValue()}</span>
      <span
        data-slot="animated-number-value"
        aria-hidden="true"
        style={{ "--animated-number-width": `${digits().length}ch` }}
      >
        <Index each={digits()}>{(digit) => <Digit value={digit()} direction={direction()} />}</Index>
      </span>
    </span>
  )
}

/** The strip holds 0 to 9 three times; at rest, it shows the middle run. */
const RESTING_OFFSET = 10
const CELLS = 30

function Digit(props: { value: number; direction: 1 | -1 }) {
  const restingStrip = () => ({ offset: props.value + RESTING_OFFSET, rolling: false })
  const [strip, setStrip] = createSignal(untrack(restingStrip))
  createEffect(
    on(
      () => props.value,
      (digit) => {
        const from = strip().offset
        const distance = ((((digit - from) * props.direction) % 10) + 10) % 10
        if (distance === 0) return
        const offset = from + distance * props.direction
        // Offsets accumulate when no transition ends: in a hidden window, or when the number changes quickly.
        setStrip(offset >= 0 && offset < CELLS ? { offset, rolling: true } : restingStrip())
      }
    )
  )
  return (
    <span data-slot="animated-number-digit">
      <span
        data-slot="animated-number-strip"
        data-animating={strip().rolling}
        style={{ "--animated-number-offset": strip().offset }}
        onTransitionEnd={() => setStrip(restingStrip())}
      />
    </span>
  )
}
