import { expect, onTestFinished, test, vi } from "vitest"
import { Picture } from "#renderer/content/artifact/picture.tsx"
import { mount } from "#renderer/test/platform.tsx"

test("a very large picture that the page may show but not fetch is painted as a copy too", async () => {
  const canvas = new OffscreenCanvas(8000, 4000)
  canvas.getContext("2d")!.fillRect(0, 0, 4000, 4000)
  const map = await canvas.convertToBlob()
  const src = URL.createObjectURL(map)
  const forbid = () => URL.revokeObjectURL(src)
  document.addEventListener("load", forbid, { capture: true, once: true })
  onTestFinished(() => document.removeEventListener("load", forbid, { capture: true }))
  await mount(() => <Picture src={src} alt="黄河故道" read={() => map.bytes()} />)
  const found = () => document.querySelector<HTMLImageElement>('img[data-copy][alt="黄河故道"]')
  const image = (await vi.waitUntil(found, 20_000))!
  expect(image.style.backgroundImage).toContain("data:image/webp")
})
