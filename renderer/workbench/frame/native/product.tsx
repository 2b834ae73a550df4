// Shows a page of a web product in a panel. The window has one view for this, which the visible panel uses.

import { createEffect, createMemo, on, onCleanup, Show } from "solid-js"
import { Portal } from "solid-js/web"
import type { ProductLocation } from "#common/product.ts"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { boundsOf } from "#renderer/kit/element-bounds.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logViewFailure, NativeViewport } from "#renderer/workbench/frame/native/viewport.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

const RETRY_MS = 250

interface ProductProps extends ProductLocation {
  /** The buttons for going back and home are rendered into this element. */
  toolbar?: HTMLElement | undefined
  onClose: () => void
}

export function ProductWorkspace(props: ProductProps) {
  const view = createProductView(
    () => props.id,
    () => props.onClose()
  )
  const path = createMemo(() => props.path ?? "/")
  const show = () => view.show(path())
  createEffect(on(path, show))
  return (
    <>
      <Show when={props.toolbar} keyed>
        {(mount) => (
          <Portal mount={mount}>
            <view.Navigation />
          </Portal>
        )}
      </Show>
      <view.Viewport onRefresh={show} />
    </>
  )
}

export function createProductView(id: () => ProductLocation["id"], onClose: () => void) {
  const { native, startLogin } = useShell()
  const { t } = useLanguage()
  const [state, update] = createState({ loading: true, failed: false, canGoBack: false })
  const setState = (change: Partial<typeof state>) => update((draft) => Object.assign(draft, change))
  let viewport!: HTMLElement
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const requests = createFreshness()

  const stop = native?.subscribe?.((event) => {
    if (event.id !== id()) return
    if (event.closeRequested) onClose()
    else setState({ loading: event.loading, failed: event.failed, canGoBack: event.canGoBack })
  })
  onCleanup(() => {
    supersedeRequests()
    stop?.()
    native?.hide().catch(logViewFailure)
  })

  /** Cancels earlier requests. Returns a function that checks whether this is still the latest request. */
  function supersedeRequests() {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    return requests.supersede()
  }

  function show(path: string) {
    const isNewest = supersedeRequests()
    setState({ loading: true, failed: false })
    // Waits one frame, until the panel has its size and the previous panel has released the view.
    frame = requestAnimationFrame(() => void showView(path, isNewest).catch((error) => isNewest() && fail(error)))
  }

  async function showView(path: string, isNewest: () => boolean) {
    const isPlaced = await native?.show?.({ id: id(), path }, boundsOf(viewport))
    // The main process has shown another view meanwhile, but this panel still needs it.
    if (isPlaced === false && isNewest()) timer = setTimeout(show, RETRY_MS, path)
  }

  function fail(error: unknown) {
    logViewFailure(error)
    setState({ loading: false, failed: true })
    if (error instanceof Error && error.message.endsWith("Login required")) void startLogin()
  }

  const navigate = (action: "back" | "home") => void native?.navigate?.(action).catch(logViewFailure)

  // The tooltips open upwards, because the page would cover them.
  const Navigation = () => (
    <>
      <ToolButton
        icon="back"
        label={t("quorvel.back")}
        hintPlacement="top"
        disabled={!state.canGoBack}
        onClick={() => navigate("back")}
      />
      <ToolButton icon="home" label={t("quorvel.home")} hintPlacement="top" onClick={() => navigate("home")} />
    </>
  )

  const Viewport = (props: { onRefresh: () => void }) => (
    <NativeViewport
      ref={(element) => (viewport = element)}
      loading={state.loading}
      failed={state.failed}
      onResize={(bounds) => native?.resize?.(bounds).catch(logViewFailure)}
      onRefresh={props.onRefresh}
    />
  )

  return { supersedeRequests, show, fail, Navigation, Viewport }
}
