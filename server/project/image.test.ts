import { spawnSync } from "node:child_process"
import { randomBytes } from "node:crypto"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import sharp from "sharp"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { ConfigV2 } from "#server/config/location/config.ts"
import { Image } from "#server/project/image.ts"
import { ImageV2 } from "#server/project/v2/image.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"
import { withConfig } from "#test/with-config.ts"

type Limits = NonNullable<NonNullable<ConfigInfo["attachment"]>["image"]>

const plain = (width: number, height: number) => sharp({ create: { width, height, channels: 3, background: "grey" } })
const noise = (side: number) => sharp(randomBytes(side * side * 3), { raw: { width: side, height: side, channels: 3 } })

const attach = (bytes: Buffer) => ({
  mime: "image/png",
  filename: "图 1.png",
  url: `data:image/png;base64,${bytes.toString("base64")}`
})
const bytesOf = ({ url }: { readonly url: string }) => Buffer.from(url.split(",")[1]!, "base64")

const normalize = (picture: ReturnType<typeof attach>, image: Limits = {}) =>
  Image.use((images) => images.normalize(picture)).pipe(
    withConfig(Image.node, { attachment: { image } }),
    Effect.runPromise
  )
const refusal = (...args: Parameters<typeof normalize>) => normalize(...args).then(String, (error) => error.message)

it("keeps pictures that fit, and those with a web address", async () => {
  const small = attach(await plain(40, 30).png().toBuffer())
  for (const picture of [small, { ...small, url: "file:///图.png" }])
    assert.strictEqual(await normalize(picture), picture)
})

it.each<[string, () => ReturnType<typeof sharp>, Limits, string]>([
  ["a large one", () => plain(4000, 3000).png(), {}, "png 2000x1500"],
  ["a line", () => plain(3001, 1).png(), {}, "png 2000x1"],
  ["a grey one of 16 bits", () => plain(200, 100).toColourspace("grey16").png(), { max_height: 50 }, "png 100x50"],
  [
    "a photo held upright",
    () => plain(200, 100).withMetadata({ orientation: 6 }).jpeg(),
    { max_height: 100 },
    "png 50x100"
  ],
  ["a small JPEG that is called a PNG", () => plain(40, 30).jpeg(), {}, "jpeg 40x30"],
  ["a small TIFF", () => plain(40, 30).tiff(), { auto_resize: false }, "png 40x30"],
  ["a heavy one", () => noise(200).png(), { max_base64_bytes: 60_000 }, "jpeg 200x200"],
  ["one that is too heavy at any quality", () => noise(200).png(), { max_base64_bytes: 12_000 }, "jpeg 150x150"]
])("makes %s fit", async (_, make, limits, expected) => {
  const result = await normalize(attach(await make().toBuffer()), limits)
  const { format, width, height } = await sharp(bytesOf(result)).metadata()
  assert.strictEqual(`${format} ${width}x${height}`, expected)
  assert.include(result, { mime: `image/${format}`, filename: "图 1.png" })
  assert.include(result.url, `data:image/${format};`)
})

it("fills transparent areas with white in a JPEG", async () => {
  const clear = { top: 64, background: { r: 0, g: 0, b: 0, alpha: 0 } }
  const plot = await noise(200).ensureAlpha().extend(clear).png().toBuffer()
  const result = await normalize(attach(plot), { max_base64_bytes: 60_000 })
  assert.strictEqual(result.mime, "image/jpeg")
  assert.isAbove((await sharp(bytesOf(result)).raw().toBuffer())[0]!, 250)
})

it.each([
  ["HEIC", "\0\0\0\x18ftypheic\0\0\0\0mif1heic"],
  ["BMP", "BM:\0\0\0\0\0\0\x006\0\0\0"]
])("says what to do with a %s picture", async (format, start) => {
  const advice = `图 1.png. ${format} pictures are not supported: save it as JPEG or PNG`
  assert.include(await refusal(attach(Buffer.from(start, "latin1"))), advice)
})

it("refuses invalid, truncated and too large pictures, and names the file", async () => {
  const whole = await noise(100).png().toBuffer()
  for (const bytes of [Buffer.alloc(0), Buffer.from("no picture"), whole.subarray(0, whole.length / 2)]) {
    assert.strictEqual(await refusal(attach(bytes)), "Image could not be decoded: 图 1.png")
  }
  const measures = `Image 图 1.png is 100x100 with base64 size ${whole.toString("base64").length}, exceeding configured limits`
  assert.strictEqual(
    await refusal(attach(whole), { auto_resize: false, max_width: 99 }),
    `${measures} 99x2000/5242880 bytes`
  )
  assert.strictEqual(await refusal(attach(whole), { max_base64_bytes: 10 }), `${measures} 2000x2000/10 bytes`)
})

it.runIf(process.platform === "linux")("meets no other GLib, such as the one that Electron links", async () => {
  const picture = attach(await plain(40, 30).tiff().toBuffer())
  const script = `
    const { Effect } = await import("effect")
    const { Image } = await import("#server/project/image.ts")
    const { withConfig } = await import("#test/with-config.ts")
    const normalize = Image.use((images) => images.normalize(${JSON.stringify(picture)}))
    console.log((await Effect.runPromise(withConfig(Image.node, {})(normalize))).mime)`
  const env = { ...process.env, LD_PRELOAD: "libglib-2.0.so.0 libgobject-2.0.so.0" }
  const { stdout, stderr } = spawnSync(process.execPath, ["--input-type=module", "-e", script], { env })
  assert.deepStrictEqual([`${stdout}`, `${stderr}`], ["image/png\n", ""])
})

it("applies the limits of all configuration documents of a location", async () => {
  const entries = [{ max_width: 100 }, { max_height: 50 }].map((image) => ({
    type: "document" as const,
    info: { attachments: { image } }
  }))
  const config = Layer.mock(ConfigV2, { entries: () => Effect.succeed(entries) })
  for (const [wide, high] of [
    [200, 50],
    [50, 200]
  ] as const) {
    const picture = attach(await plain(wide, high).png().toBuffer())
    const fitted = ImageV2.use((images) => images.normalize(picture)).pipe(
      Effect.provide(Layer.provide(ImageV2.layer, [AppProcess.layer, config])),
      Effect.runPromise
    )
    const { width, height } = await sharp(bytesOf(await fitted)).metadata()
    assert.isTrue(width <= 100 && height <= 50, `${width}x${height}`)
  }
})
