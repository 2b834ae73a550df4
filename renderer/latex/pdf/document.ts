import { createEffect, createMemo, createSignal, on, onCleanup } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { HeldWorker, OpenPdf } from "#renderer/review/pdf/document.ts"

/**
 * The PDF on screen. It stays until the one at a new address is open, and also when that one can't be opened. While
 * `isResting` there is none, and its memory is free.
 */
export function createShownPdf(props: { url: string; job?: string | undefined }, isResting: () => boolean) {
  const [shown, setShown] = createSignal<OpenPdf & { url: string; job: string | undefined }>()
  const [hasFailed, setFailed] = createSignal(false)
  const freshness = createFreshness()
  /** Starting a worker takes longer than opening a PDF, so one starts before the first PDF. */
  let held: HeldWorker | undefined

  async function open(url: string, job: string | undefined) {
    const isCurrent = freshness.supersede()
    setFailed(false)
    const starting = import("#renderer/review/pdf/document.ts").then((reader) => {
      if (isCurrent()) held ??= reader.holdPdfWorker()
      return reader
    })
    try {
      const [reader, bytes] = await Promise.all([starting, url ? readBytes(url) : undefined])
      if (!isCurrent() || !bytes) return
      const opened = await reader.openPdf(bytes, held?.worker)
      if (!isCurrent()) return opened[Symbol.dispose]()
      const previous = shown()
      setShown({ ...opened, url, job })
      previous?.[Symbol.dispose]()
    } catch (error) {
      if (!isCurrent()) return
      console.warn("Could not open the compiled PDF", error)
      setFailed(true)
    }
  }

  function close() {
    const [opened, worker] = [shown(), held]
    held = undefined
    // A document's fonts leave the page only after its worker has answered.
    void Promise.resolve(opened?.close()).then(() => worker?.release())
  }

  function rest() {
    freshness.invalidate()
    close()
    setShown(undefined)
  }

  const url = createMemo(() => (isResting() ? undefined : props.url))
  createEffect(on(url, (url) => (url === undefined ? rest() : void open(url, props.job))))
  onCleanup(close)

  return { shown, hasFailed }
}

const readBytes = async (url: string) => new Uint8Array(await (await fetch(url)).arrayBuffer())
