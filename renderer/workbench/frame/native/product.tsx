// Shows a page of a web product in a panel. The window has one view for this, which the visible panel uses.

import { createEffect, createMemo, on, onCleanup } from "solid-js"
import type { ProductLocation } from "#common/product.ts"
import { boundsOf } from "#renderer/kit/element-bounds.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState } from "#renderer/kit/state.ts"
import { NativeViewport, warnOfView } from "#renderer/workbench/frame/native/viewport.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

const RETRY_MS = 250

export function ProductWorkspace(props: ProductLocation & { onClose: () => void }) {
  const view = createProductView(
    () => props.id,
    () => props.onClose()
  )
  const path = createMemo(() => props.path ?? "/")
  const show = () => view.show(path())
  createEffect(on(path, show))
  return <view.Viewport onRefresh={show} />
}

export function createProductView(id: () => ProductLocation["id"], onClose: () => void) {
  const { native, startLogin } = useShell()
  const [state, update] = createState({ loading: true, failed: false })
  const mark = (loading: boolean, failed: boolean) => update((draft) => Object.assign(draft, { loading, failed }))
  let viewport!: HTMLElement
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const requests = createFreshness()

  const stop = native?.subscribe?.((event) => {
    if (event.id !== id()) return
    if (event.closeRequested) onClose()
    else mark(event.loading, event.failed)
  })
  onCleanup(() => {
    begin()
    stop?.()
    native?.hide().catch(warnOfView)
  })

  /** Cancels earlier requests. Returns a function that checks whether this is still the latest request. */
  function begin() {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    return requests.supersede()
  }

  function show(path: string) {
    const isNewest = begin()
    mark(true, false)
    // Waits one frame, until the panel has its size and the previous panel has released the view.
    frame = requestAnimationFrame(() => void showView(path, isNewest).catch((error) => isNewest() && fail(error)))
  }

  async function showView(path: string, isNewest: () => boolean) {
    const isPlaced = await native?.show?.({ id: id(), path }, boundsOf(viewport))
    // The main process has shown another view meanwhile, but this panel still needs it.
    if (isPlaced === false && isNewest()) timer = setTimeout(show, RETRY_MS, path)
  }

  function fail(error: unknown) {
    warnOfView(error)
    mark(false, true)
    if (error instanceof Error && error.message.endsWith("Login required")) void startLogin()
  }

  const Viewport = (props: { onRefresh: () => void }) => (
    <NativeViewport
      ref={(element) => (viewport = element)}
      loading={state.loading}
      failed={state.failed}
      onResize={(bounds) => native?.resize?.(bounds).catch(warnOfView)}
      onRefresh={props.onRefresh}
    />
  )

  return { begin, show, fail, Viewport }
}
