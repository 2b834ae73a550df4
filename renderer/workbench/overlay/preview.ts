// Replaces native views by images of them while an overlay of the page covers them.

import type { Occlude, OcclusionFrame } from "#common/bridge/occlusion.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { hasArea, nativeViewports } from "#renderer/workbench/overlay/watch.ts"

/** The main process rounds the bounds. */
const TOLERANCE_PX = 3

/** The returned function must be called with each change from the overlay watch. Only the latest call has an effect. */
export function createNativePreview(bridge: { occlude: Occlude }) {
  const freshness = createFreshness()
  const occlude: Occlude = async (...values) =>
    (await bridge.occlude(...values).catch(logFailure("cover the native views"))) ?? undefined
  let shownImages: HTMLImageElement[] = []

  function show(pictures: { image: HTMLImageElement; viewport: HTMLElement }[]) {
    for (const image of shownImages) image.remove()
    shownImages = pictures.map(({ image, viewport }) => {
      if (getComputedStyle(viewport).position === "static") viewport.style.position = "relative"
      return viewport.appendChild(image)
    })
  }

  return async (isCovered: boolean) => {
    const isFresh = freshness.supersede()
    const preview = await occlude(isCovered)
    if (!isFresh()) return
    // The images stay until the views are visible again, so that nothing flickers.
    if (!isCovered) return show([])
    if (!preview) return

    const pictures = await Promise.all(preview.frames.map(decodePicture))
    if (!isFresh()) return
    show(pictures.flatMap((picture) => (picture?.viewport.isConnected ? [picture] : [])))
    // The second frame starts after the first one has been painted.
    await nextFrame()
    await nextFrame()
    if (isFresh()) await occlude(true, preview.id)
  }
}

async function decodePicture({ image: source, bounds }: OcclusionFrame) {
  const viewport = nativeViewports().find((element) => {
    const box = element.getBoundingClientRect()
    return hasArea(box) && Math.abs(box.x - bounds.x) < TOLERANCE_PX && Math.abs(box.y - bounds.y) < TOLERANCE_PX
  })
  if (!viewport) return undefined
  const image = Object.assign(new Image(), { src: source, alt: "", ariaHidden: "true" })
  image.dataset["nativePreview"] = ""
  image.style.cssText = "position:absolute;inset:0;width:100%;height:100%;object-fit:fill;pointer-events:none;z-index:1"
  return image.decode().then(() => ({ image, viewport }), logFailure("decode the picture of a native view"))
}

const nextFrame = () => new Promise(requestAnimationFrame)
