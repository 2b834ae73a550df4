/** Copies the image at a point to the clipboard. The browser doesn't allow this for images from another site. */
export default async function copyImage({ x, y }: { x: number; y: number }): Promise<void> {
  const image = document.elementsFromPoint(x, y).find((element) => element instanceof HTMLImageElement)
  if (!image) return
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
  canvas.getContext("2d")?.drawImage(image, 0, 0)
  await navigator.clipboard.write([new ClipboardItem({ "image/png": canvas.convertToBlob() })])
}
