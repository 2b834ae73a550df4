import sharp from "sharp"
import { expect, test } from "vitest"
import { nativeImage } from "#desktop/host/system/image.ts"
import { decodePng } from "#desktop/host/system/png.ts"

const size = { width: 13, height: 9 }
const noise = Buffer.from(Array.from({ length: 13 * 9 * 4 }, (_, at) => (at * at * 7 + (at >> 2) * 11) % 256))
const picture = () => sharp(noise, { raw: { ...size, channels: 4 } })

test.for([
  ["with alpha", () => picture().png({ adaptiveFiltering: true })],
  ["without alpha", () => picture().removeAlpha().png({ adaptiveFiltering: true })],
  ["in grey", () => picture().toColourspace("b-w").png()],
  ["with four colours", () => picture().png({ palette: true, colours: 4 })]
] as const)("a PNG %s is read as another decoder reads it", async ([, make]) => {
  const png = await make().toBuffer()
  expect(Buffer.from(decodePng(png).data)).toEqual(await sharp(png).ensureAlpha().raw().toBuffer())
})

test("transparent pixels don't affect the colours of a scaled image", async () => {
  const png = await sharp(Buffer.from([200, 0, 0, 255, 0, 255, 0, 0]), { raw: { width: 2, height: 1, channels: 4 } })
    .png()
    .toBuffer()
  const scaled = nativeImage.createFromBuffer(png).resize({ width: 1, height: 1 }).toPNG()
  expect([...(await sharp(scaled).raw().toBuffer())]).toEqual([200, 0, 0, 128])
})

test("other formats and damaged files result in empty images", async () => {
  expect(nativeImage.createFromBuffer(await picture().jpeg().toBuffer()).isEmpty()).toBe(true)
  const half = (await picture().png().toBuffer()).subarray(0, 120)
  expect(nativeImage.createFromBuffer(half).resize({ width: 4 }).isEmpty()).toBe(true)
})
