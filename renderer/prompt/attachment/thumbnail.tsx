import { createSignal, untrack } from "solid-js"
import { MAX_PAINTED_PIXELS } from "#renderer/content/artifact/picture.tsx"
import { shrinkPicture } from "#renderer/content/artifact/worker/jobs.ts"
import type { LargePicture } from "#renderer/content/artifact/worker/picture.ts"
import { flag } from "#renderer/kit/part.ts"
import "./thumbnail.css"

/** The shorter side of a copy, in pixels. It is enough for the cropped thumbnail on a high-resolution screen. */
const SHORTER_SIDE = 256

/** The small copies by attachment id. */
const copies = new Map<string, string>()
let lastCopy: Promise<string | undefined> = Promise.resolve(undefined)

/**
 * The image in an attachment's button. A very large one is replaced by a small copy before it is first painted:
 * whatever `decoding` says, the main thread delays its next frame until the browser has decoded the whole image.
 */
export function Thumbnail(props: { id: string; src: string; alt: string; draggable?: boolean }) {
  const [copy, setCopy] = createSignal(untrack(() => copies.get(props.id)))
  const [isWaiting, setWaiting] = createSignal(true)

  async function copyIfLarge({ naturalWidth: width, naturalHeight: height }: HTMLImageElement) {
    if (copy() || width * height <= MAX_PAINTED_PIXELS) return setWaiting(false)
    const scale = Math.min(1, SHORTER_SIDE / Math.min(width, height))
    setCopy(await copyOnce(props.id, { url: props.src, width, height, scale }))
  }

  return (
    <img
      data-component="thumbnail"
      data-paper
      data-waiting={flag(isWaiting())}
      data-copy={flag(copy())}
      src={copy() ?? props.src}
      alt={props.alt}
      draggable={props.draggable}
      decoding="async"
      onLoad={(event) => void copyIfLarge(event.currentTarget)}
      onError={() => setWaiting(false)}
    />
  )
}

/** Copies are made one at a time, because each takes hundreds of megabytes. */
function copyOnce(id: string, picture: LargePicture) {
  const making = lastCopy.then(async () => {
    const copy = copies.get(id) ?? (await shrinkPicture(picture, new AbortController().signal))
    copies.set(id, copy)
    return copy
  })
  return (lastCopy = making.catch((error: unknown) => void console.warn("Could not make a thumbnail", error)))
}
