const ICON_SIZE = 128

/** The middle square of a picture, as a small data URL: an icon travels in every project list and event. */
export async function drawProjectIcon(file: Blob) {
  // An element, since `createImageBitmap` refuses SVG.
  const image = Object.assign(new Image(), { src: URL.createObjectURL(file) })
  await image.decode().finally(() => URL.revokeObjectURL(image.src))

  const canvas = Object.assign(document.createElement("canvas"), { width: ICON_SIZE, height: ICON_SIZE })
  const context = canvas.getContext("2d")
  if (!context) throw new Error("The page has no canvas to draw on")
  const scale = ICON_SIZE / Math.min(image.width, image.height)
  const [width, height] = [image.width * scale, image.height * scale]
  context.imageSmoothingQuality = "high"
  context.drawImage(image, (ICON_SIZE - width) / 2, (ICON_SIZE - height) / 2, width, height)
  return canvas.toDataURL("image/webp", 0.9)
}
