import { createSignal, onCleanup, Show } from "solid-js"
import { shrinkPicture } from "#renderer/content/artifact/worker/jobs.ts"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import "./picture.css"

/** More than most cameras' pictures. Browsers decode some 60 million pixels a second and block the page meanwhile. */
export const MAX_PAINTED_PIXELS = 24_000_000

/** A very large picture is painted as a copy in the window's size. Saving or copying it still uses the original. */
export function Picture(props: {
  src: string
  alt: string
  /** Reads a picture of another site, which the page may show but not fetch. */
  read?: () => Promise<Uint8Array<ArrayBuffer> | undefined>
  onLoad?: (image: HTMLImageElement) => void
  onError?: () => void
}) {
  const { t } = useLanguage()
  const [copy, setCopy] = createSignal<string | null>()
  const [isWaiting, setWaiting] = createSignal(true)
  const isSlow = createDelayedPending(isWaiting)
  const lifetime = new AbortController()
  onCleanup(() => lifetime.abort())

  async function copyIfLarge({ naturalWidth: width, naturalHeight: height }: HTMLImageElement) {
    if (width * height > MAX_PAINTED_PIXELS) {
      const making = copyOf(width, height)
      setCopy(await making.catch((error) => (lifetime.signal.aborted ? null : logFailure("shrink a picture")(error))))
    }
    setWaiting(false)
  }

  async function copyOf(width: number, height: number) {
    const scale = Math.min(1, (Math.max(innerWidth, innerHeight) * devicePixelRatio) / Math.max(width, height))
    const bytes = await props.read?.()
    const url = bytes ? URL.createObjectURL(new Blob([bytes])) : props.src
    return shrinkPicture({ url, width, height, scale }, lifetime.signal).finally(
      () => bytes && URL.revokeObjectURL(url)
    )
  }

  return (
    <>
      <img
        data-component="picture"
        data-paper
        data-waiting={flag(isWaiting())}
        data-copy={flag(copy())}
        style={{ "background-image": copy() ? `url(${copy()})` : undefined }}
        src={props.src}
        alt={props.alt}
        onLoad={(event) => {
          props.onLoad?.(event.currentTarget)
          void copyIfLarge(event.currentTarget)
        }}
        onError={() => {
          setWaiting(false)
          props.onError?.()
        }}
      />
      <Show when={isSlow()}>
        <LoadingStatus>{t("common.loading")}</LoadingStatus>
      </Show>
    </>
  )
}
