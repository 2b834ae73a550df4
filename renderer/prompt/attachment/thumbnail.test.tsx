/*
 * Checks in a real browser that very large pictures are painted from a reduced copy, while small
 * ones keep their own source. `photo` builds a picture as an object URL, `show` mounts it as a
 * thumbnail, and `shown` waits until it is visible. The full view is tested through a dialog
 * instead, because there the image element must keep the original.
 */
import { render } from "solid-js/web"
import { expect, onTestFinished, test, vi } from "vitest"
import { DialogProvider, useDialog } from "#renderer/kit/dialog/stack.tsx"
import { ImagePreview } from "#renderer/prompt/attachment/preview.tsx"
import { Thumbnail } from "#renderer/prompt/attachment/thumbnail.tsx"
import { mount } from "#renderer/test/platform.tsx"

/** Creates a JPEG whose left half is red, with an EXIF mark for a camera that was held sideways. */
async function photo(width: number, height: number) {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext("2d")!
  context.fillStyle = "red"
  context.fillRect(0, 0, width / 2, height)
  // The right half was never painted. JPEG has no transparency, so that half comes out black and
  // can be told from the red one.
  const jpeg = await canvas.convertToBlob({ type: "image/jpeg" })
  const exif = "Exif\0\0"
  const tiff = [0x4d, 0x4d, 0, 42, 0, 0, 0, 8, 0, 1, 1, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0, 0, 0, 0, 0]
  // The length field counts its own two bytes but not the marker before it: 2 + 6 + 26 = 34. Its
  // high byte is fixed at 0, so the segment must stay below 256 bytes.
  const mark = new Uint8Array([
    0xff,
    0xe1,
    0,
    2 + exif.length + tiff.length,
    ...new TextEncoder().encode(exif),
    ...tiff
  ])
  // A JPEG opens with a two-byte start marker, and the EXIF segment has to come straight after it,
  // so the file is cut there.
  return URL.createObjectURL(new Blob([jpeg.slice(0, 2), mark, jpeg.slice(2)], { type: "image/jpeg" }))
}

function show(id: string, src: string) {
  const dispose = render(() => <Thumbnail id={id} src={src} alt="地图" />, document.body)
  onTestFinished(dispose)
  return document.querySelector("img")!
}

/**
 * The limit is generous because a large picture has to be decoded and reduced before it becomes
 * visible.
 */
const shown = (image: HTMLImageElement) =>
  vi.waitFor(() => expect(getComputedStyle(image).visibility).toBe("visible"), 20_000)

test("a very large image is painted only as a small copy, which is created once", async () => {
  const src = await photo(8000, 4000)
  const image = show("large", src)
  expect(getComputedStyle(image).visibility).toBe("hidden")
  await shown(image)
  // The EXIF mark turns 8000 × 4000 into 4000 × 8000. The shorter side is reduced to 256, a scale
  // of 0.064, which makes the longer side 512.
  expect([image.naturalWidth, image.naturalHeight]).toEqual([256, 512])
  const canvas = new OffscreenCanvas(256, 512).getContext("2d")!
  canvas.drawImage(image, 0, 0)
  // Turning the picture moves its red left half to the top. Row 100 must therefore be red and row
  // 400 must not be, which shows that the copy kept the rotation.
  expect(canvas.getImageData(128, 100, 1, 1).data[0]).toBeGreaterThan(200)
  expect(canvas.getImageData(128, 400, 1, 1).data[0]).toBeLessThan(50)

  const copy = image.src
  expect(show("large", src).src).toBe(copy)
})

test("the full view paints a very large image as a copy of the window's size, but keeps the original for saving", async () => {
  const src = await photo(8000, 4000)
  // The dialog is opened while the component is being set up, and `void` makes the component
  // render nothing itself. `useDialog` needs the provider that is passed as the wrapper.
  const Opener = () => void useDialog().show(() => <ImagePreview src={src} alt="地图" />)
  await mount(Opener, { wrapper: DialogProvider })
  const found = () => document.querySelector<HTMLImageElement>('[role="dialog"] img[data-copy]')
  const image = (await vi.waitUntil(found, 20_000))!
  // The source and the height of 8000 still belong to the original, so saving the image from the
  // page gives the full picture.
  expect([image.src, image.naturalHeight]).toEqual([src, 8000])
  const copy = new Image()
  // The copy is painted as a background, so its data URL has to be taken from between the quotes
  // of the CSS value.
  copy.src = /"(data:.*)"/.exec(image.style.backgroundImage)![1]!
  await copy.decode()
  // The turned picture is upright, so its height is the longer side. In a window of 1280 × 720
  // with a pixel ratio of 2 the copy would be 2560 high.
  expect(copy.naturalHeight).toBe(Math.max(innerWidth, innerHeight) * devicePixelRatio)
})

test("other images are shown unchanged", async () => {
  const src = await photo(400, 300)
  const image = show("small", src)
  await shown(image)
  expect(image.src).toBe(src)
})
