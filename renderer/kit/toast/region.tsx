import { createEffect, createMemo, For, Index, on, onMount, Show } from "solid-js"
import { Portal } from "solid-js/web"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { createSwipe, createLifetime } from "#renderer/kit/toast/leaving.ts"
import { createToastPile, type ToastPile } from "#renderer/kit/toast/pile.ts"
import { dismissToast, type Toast, type ToastAction, toasts } from "#renderer/kit/toast/toast.ts"
import "./region.css"

const variantIcons = { default: undefined, success: "circle-check", error: "circle-alert" } as const
const visibleToasts = 3

/**
 * Shows the toasts as a pile in the corner, which spreads while it is hovered or has the focus. Mounted once per page.
 */
export function ToastRegion() {
  const { t } = useI18n()
  const pile = createToastPile()
  return (
    <Portal>
      {/* As part of the top layer, it stays usable, and screen readers announce it, while a modal dialog is open. */}
      <section aria-label={t("ui.toast.region")} aria-live="polite" data-kb-top-layer>
        <ol ref={pile.attach} class="toast-v2-region" style={{ "--front-height": `${pile.frontHeight()}px` }}>
          <For each={pile.drawn()}>{(toast) => <ToastCard toast={toast} pile={pile} />}</For>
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
  const removed = () => !toasts().includes(props.toast)
  // A toast that is being removed keeps its last position.
  const place = createMemo<ReturnType<ToastPile["place"]>>((last) => props.pile.place(props.toast) ?? last)
  const index = () => place()?.index ?? 0
  const visible = () => index() < visibleToasts
  const swipe = createSwipe(dismiss)
  createLifetime(options, dismiss, () => props.pile.expanded() || !visible())

  let card!: HTMLLIElement
  let body!: HTMLDivElement
  onMount(() => props.pile.measure(props.toast, body))
  createEffect(
    on(
      () => props.toast.repeats(),
      () => pulse(card),
      { defer: true }
    )
  )

  function act(action: ToastAction) {
    if (action.onClick !== "dismiss") action.onClick()
    if (action.dismiss !== false) dismiss()
  }

  return (
    <li
      ref={card}
      class={`toast-v2 toast-v2--${variant()}`}
      data-testid={`toast-v2-${props.toast.id}`}
      data-visible={visible()}
      data-front={index() === 0}
      data-expanded={props.pile.expanded()}
      data-removed={removed()}
      data-swiping={swipe.active()}
      inert={!visible() || removed()}
      tabIndex={visible() ? 0 : -1}
      style={{ "--index": index(), "--offset": `${place()?.offset}px`, "--swipe": `${swipe.distance()}px` }}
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
                    onClick={() => act(action())}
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

const isSecondary = ({ variant, onClick }: ToastAction) => (variant ? variant === "secondary" : onClick === "dismiss")

function pulse(card: Element) {
  if (matchMedia("(prefers-reduced-motion: reduce)").matches) return
  card.animate({ scale: [1, 1.025, 1] }, { duration: 160, easing: "ease-out" })
}
