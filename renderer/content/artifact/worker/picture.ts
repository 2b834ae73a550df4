import { serveWorkerJob } from "#renderer/content/artifact/worker/serve.ts"

export interface LargePicture {
  url: string
  width: number
  height: number
  /** Size of the copy relative to the picture. */
  scale: number
}

/** Returns a small copy as a data URL. */
serveWorkerJob(async ({ url, width, height, scale }: LargePicture) => {
  const small = await createImageBitmap(await (await fetch(url)).blob(), {
    resizeWidth: Math.round(width * scale),
    resizeHeight: Math.round(height * scale),
    resizeQuality: "medium"
  })
  const canvas = new OffscreenCanvas(small.width, small.height)
  // Drawn on a 2D canvas, as a transferred bitmap would lose the rotation that the camera recorded.
  canvas.getContext("2d")?.drawImage(small, 0, 0)
  const bytes = await (await canvas.convertToBlob({ type: "image/webp", quality: 0.9 })).bytes()
  return `data:image/webp;base64,${bytes.toBase64()}`
})
