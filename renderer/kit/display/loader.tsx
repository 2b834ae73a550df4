import {
  type ComponentProps,
  createEffect,
  createMemo,
  createSignal,
  onCleanup,
  type ParentProps,
  Show,
  splitProps
} from "solid-js"
import "./loader.css"

export const Loader = (props: ComponentProps<"svg">) => (
  <svg data-component="loader-v2" width={16} height={16} viewBox="0 0 16 16" fill="none" aria-hidden="true" {...props}>
    <circle data-slot="loader-v2-background" cx="8" cy="8" r="6" />
    <circle data-slot="loader-v2-progress" cx="8" cy="8" r="6" pathLength="100" stroke-dasharray="33 67" />
  </svg>
)

/** A loader with a text that says what is loading. */
export function LoadingStatus(props: ComponentProps<"div">) {
  const [own, rest] = splitProps(props, ["children"])
  return (
    <div data-component="loading-status" role="status" aria-live="polite" aria-atomic="true" {...rest}>
      <Loader width={14} height={14} />
      <span data-slot="loading-status-label">{own.children}</span>
    </div>
  )
}

/** A loading status that appears only after a delay, so that a short wait shows nothing. */
export function DelayedLoadingStatus(props: ParentProps) {
  const hasLasted = createDelayedPending(() => true)
  return (
    <Show when={hasLasted()}>
      <LoadingStatus>{props.children}</LoadingStatus>
    </Show>
  )
}

/** Returns true once `pending` has been true for the whole delay, so that a short wait shows no loader. */
export function createDelayedPending(pending: () => boolean, delayMs = 300) {
  const isPending = createMemo(() => pending())
  const [hasLasted, setLasted] = createSignal(false)
  createEffect(() => {
    if (!isPending()) return
    const timer = setTimeout(() => setLasted(true), delayMs)
    onCleanup(() => {
      clearTimeout(timer)
      setLasted(false)
    })
  })
  return () => isPending() && hasLasted()
}
