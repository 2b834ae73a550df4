/*
 * Draws the open toasts as a pile of cards and closes them by timer, swipe, close button or
 * action. One pile object, created with the region, is shared by the cards: each reports its
 * measured height to it and reads back its place and whether the pile is spread. Closing goes
 * through `dismissToast`, which takes the toast out of the shared list at once, while its card
 * stays drawn for another 200 ms. A spread pile in turn stops the timers, so reading one toast
 * holds the others too.
 */
import {
  createComputed,
  createEffect,
  createMemo,
  createSignal,
  For,
  Index,
  on,
  onCleanup,
  onMount,
  Show
} from "solid-js"
import { Portal } from "solid-js/web"
import { announcement } from "#renderer/kit/announcement.ts"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { createPageVisibility } from "#renderer/kit/page-visibility.ts"
import { createState } from "#renderer/kit/state.ts"
import { dismissToast, type Toast, type ToastAction, type ToastOptions, toasts } from "#renderer/kit/toast/toast.ts"
import "./region.css"

const variantIcons = { default: undefined, success: "circle-check", error: "circle-alert" } as const
/**
 * Counted from the front: indexes 0, 1 and 2 are visible. From index 3 on, a card is inert, leaves
 * the tab order and its time stands still.
 */
const visibleToasts = 3

/** Shows the toasts as a pile in the corner, which spreads when hovered or focused. Mounted once per page. */
export function ToastRegion() {
  const { t } = useI18n()
  const pile = createToastPile()
  return (
    <Portal>
      {/* As part of the top layer, it stays usable, and screen readers announce it, while a modal dialog is open. */}
      <section aria-label={t("ui.toast.region")} aria-live="polite" data-kb-top-layer>
        {/* Generated text is announced too, but neither a search nor a selection of the page contains it. */}
        <Show when={announcement()} keyed>
          {({ text }) => <p class="sr-only" data-slot="announcement" data-text={text} />}
        </Show>
        <ol ref={pile.attach} class="toast-v2-region" style={{ "--front-height": `${pile.frontHeight()}px` }}>
          <For each={pile.renderedToasts()}>{(toast) => <ToastCard toast={toast} pile={pile} />}</For>
        </ol>
      </section>
    </Portal>
  )
}

function ToastCard(props: { toast: Toast; pile: ToastPile }) {
  const { t } = useI18n()
  const options = () => props.toast.options()
  const variant = () => options().variant ?? "default"
  const dismiss = () => dismissToast(props.toast.id)
  // The card outlives its toast's place in the list by `leavingMs`. Meanwhile it is inert, so its
  // buttons can't be used twice.
  const isRemoved = () => !toasts().includes(props.toast)
  // A toast that is being removed keeps its last position.
  const position = createMemo<ReturnType<ToastPile["positionOf"]>>((last) => props.pile.positionOf(props.toast) ?? last)
  const index = () => position()?.index ?? 0
  const visible = () => index() < visibleToasts
  const swipe = createSwipe(dismiss)
  // A toast behind the third place starts its time only when it moves forward.
  createLifetime(options, dismiss, () => props.pile.expanded() || !visible())

  let card!: HTMLLIElement
  let body!: HTMLDivElement
  // Waits for the mount because an element outside the document has no height. The cleanup inside
  // `measure` belongs to this effect, so it runs when the card is disposed.
  onMount(() => props.pile.measure(props.toast, body))
  // Deferred, so a new card doesn't pulse; only a changed count does.
  createEffect(
    on(
      () => props.toast.repeats(),
      () => pulse(card),
      { defer: true }
    )
  )

  // The callback runs before the toast closes, so one that throws leaves it open.
  function runAction(action: ToastAction) {
    if (action.onClick !== "dismiss") action.onClick()
    if (action.dismiss !== false) dismiss()
  }

  // `Index` keys the buttons by position: a repeat with new actions updates the existing buttons,
  // and a click runs the action that is current at that moment.
  return (
    <li
      ref={card}
      class={`toast-v2 toast-v2--${variant()}`}
      data-testid={`toast-v2-${props.toast.id}`}
      data-visible={visible()}
      data-front={index() === 0}
      data-expanded={props.pile.expanded()}
      data-removed={isRemoved()}
      data-swiping={swipe.active()}
      inert={!visible() || isRemoved()}
      tabIndex={visible() ? 0 : -1}
      style={{ "--index": index(), "--offset": `${position()?.offset}px`, "--swipe": `${swipe.distance()}px` }}
      on:pointerdown={swipe.start}
    >
      <div ref={body} data-slot="toast-v2-body">
        <Show when={options().icon ?? variantIcons[variant()]}>{(name) => <Icon name={name()} />}</Show>
        <div data-content>
          <Show when={options().title}>{(title) => <div data-title>{title()}</div>}</Show>
          <Show when={options().description}>{(text) => <div data-description>{text()}</div>}</Show>
          <Show when={options().actions?.length}>
            <div data-slot="toast-v2-actions">
              <Index each={options().actions}>
                {(action) => (
                  <Button
                    size="compact"
                    variant={isSecondary(action()) ? "ghost" : "neutral"}
                    data-action-variant={isSecondary(action()) ? "secondary" : "primary"}
                    onClick={() => runAction(action())}
                  >
                    {action().label}
                  </Button>
                )}
              </Index>
            </div>
          </Show>
        </div>
        <IconButton
          data-close-button
          icon="close"
          size="small"
          variant="ghost-muted"
          aria-label={t("ui.common.dismiss")}
          onClick={dismiss}
        />
      </div>
    </li>
  )
}

/**
 * An explicit variant wins. Without one, `onClick: "dismiss"` makes the button secondary and a
 * callback makes it primary.
 */
const isSecondary = ({ variant, onClick }: ToastAction) => (variant ? variant === "secondary" : onClick === "dismiss")

function pulse(card: Element) {
  if (matchMedia("(prefers-reduced-motion: reduce)").matches) return
  card.animate({ scale: [1, 1.025, 1] }, { duration: 160, easing: "ease-out" })
}

const defaultDurationMs = 5000
const swipeThreshold = 45

/** Counts only time in which the toast can be read, and starts again when the toast is repeated. */
function createLifetime(options: () => ToastOptions, onOver: () => void, isPaused: () => boolean) {
  const isVisible = createPageVisibility()

  // As a memo, it notifies only when the result changes: hiding the page while the pile is already
  // spread doesn't touch the timer.
  const stopped = createMemo(() => isPaused() || !isVisible())
  // A repeat sets a new options object, which runs this again, disposes the inner effect with its
  // timer and starts from the full duration.
  createEffect(
    on(options, ({ persistent, duration = defaultDurationMs }) => {
      // `setTimeout` would treat Infinity as 0 and close the toast at once.
      if (persistent || duration === Infinity) return
      // Kept outside the inner effect, so that it survives each pause.
      let remainingMs = duration
      createEffect(() => {
        if (stopped()) return
        const since = performance.now()
        const timer = setTimeout(onOver, remainingMs)
        // Runs when the timer is paused and also when the card is disposed. With 5000 ms left and
        // a pause after 3000 ms, the next timer gets 2000 ms.
        onCleanup(() => {
          clearTimeout(timer)
          remainingMs -= performance.now() - since
        })
      })
    })
  )
}

/** Swipes go downwards only. A drag that selects text is no swipe. */
function createSwipe(onSwiped: () => void) {
  const [distance, setDistance] = createSignal(0)
  const [active, setActive] = createSignal(false)

  function start(press: PointerEvent & { currentTarget: HTMLElement; target: Element }) {
    if (press.button !== 0 || press.target.closest("button")) return
    const card = press.currentTarget
    // The controller itself serves as the listener options, because `addEventListener` reads its
    // `signal` property. One abort removes the three listeners.
    const listeners = new AbortController()
    const selecting = () => Boolean(getSelection()?.toString()) && card.contains(getSelection()?.anchorNode ?? null)
    const move = ({ clientY }: PointerEvent) => setDistance(selecting() ? 0 : Math.max(0, clientY - press.clientY))
    // A release at 45 px closes the toast; at 44 px the card returns to 0. After a swipe the
    // distance is kept, so the card leaves from where it was dropped. A cancelled pointer doesn't
    // close it.
    const end = ({ type }: PointerEvent) => {
      listeners.abort()
      setActive(false)
      if (type === "pointerup" && distance() >= swipeThreshold) onSwiped()
      else setDistance(0)
    }
    setActive(true)
    // On the window, so that the drag goes on when the pointer leaves the card.
    window.addEventListener("pointermove", move, listeners)
    window.addEventListener("pointerup", end, listeners)
    window.addEventListener("pointercancel", end, listeners)
  }

  return { distance, active, start }
}

type ToastPile = ReturnType<typeof createToastPile>

const gap = 12
const leavingMs = 200

/** Tracks the position of each toast in the pile, and whether the pile is spread. */
function createToastPile() {
  // Holds the open toasts and those still leaving, so it can be longer than `toasts()`.
  const [renderedToasts, setRenderedToasts] = createSignal<readonly Toast[]>([])
  const [heights, updateHeights] = createState<Record<number, number>>({})
  const [expanded, setExpanded] = createSignal(false)
  let list: HTMLElement | undefined

  // Asks the list for its present state instead of trusting the event: when the pointer leaves, a
  // visible focus inside still keeps the pile spread.
  const updateExpanded = () =>
    setExpanded(toasts().length > 0 && Boolean(list?.matches(":hover, :has(:focus-visible)")))

  // `before` is empty on the first run, which also picks up toasts shown before the region was
  // mounted.
  createComputed(
    on(toasts, (open, before = []) => {
      // Toasts already drawn keep their order here, and new ones go in front. A leaving toast
      // stays until its timer calls `remove`.
      setRenderedToasts((shown) => [...open.filter((toast) => !shown.includes(toast)), ...shown])
      for (const gone of before.filter((toast) => !open.includes(toast))) setTimeout(remove, leavingMs, gone)
    })
  )

  function remove(gone: Toast) {
    setRenderedToasts((shown) => shown.filter((toast) => toast !== gone))
    // Removing an element under the pointer, or with the focus, fires no event.
    updateExpanded()
  }

  const heightOf = (toast: Toast | undefined) => (toast && heights[toast.id]) ?? 0

  return {
    renderedToasts,
    expanded,
    frontHeight: () => heightOf(toasts()[0]),
    attach(element: HTMLElement) {
      list = element
      for (const type of ["pointerenter", "pointerleave", "focusin", "focusout"])
        element.addEventListener(type, updateExpanded)
    },
    /** Measures the toast until the calling component is disposed. */
    measure(toast: Toast, element: HTMLElement) {
      const observer = new ResizeObserver(() => recordHeight())
      const recordHeight = () => updateHeights((draft) => (draft[toast.id] = element.offsetHeight))
      // The observer reports only later; without this first reading, the toasts behind would be
      // placed as if this one had no height.
      recordHeight()
      observer.observe(element)
      onCleanup(() => {
        observer.disconnect()
        updateHeights((draft) => delete draft[toast.id])
      })
    },
    /** Returns how many toasts are in front of this one, and their total height when the pile is spread. */
    positionOf(toast: Toast) {
      // With heights 60 and 48 in front, the third toast gets index 2 and offset 60 + 12 + 48 + 12
      // = 132. A toast no longer open gets undefined, which lets its card keep the last position.
      const index = toasts().indexOf(toast)
      const inFront = toasts().slice(0, index)
      return index < 0 ? undefined : { index, offset: inFront.reduce((sum, each) => sum + heightOf(each) + gap, 0) }
    }
  }
}
