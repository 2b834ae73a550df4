import { expect, test } from "vitest"
import type { FilePart, Part } from "#common/records/message.ts"
import { releaseShortUrls, withShortUrl } from "#renderer/sync/session/conversation/attachment.ts"

const photograph = new Uint8Array(200_000).fill(7)
const part: FilePart = {
  id: "prt_1",
  messageID: "msg_1",
  sessionID: "ses_1",
  type: "file",
  mime: "image/png",
  url: `data:image/png;base64,${photograph.toBase64()}`
}

const addressOf = (part: Part) => ("url" in part ? part.url : "")

test("a large image always gets the same short URL, but not if it is mentioned in the text", async () => {
  const short = withShortUrl(part)
  const picture = await fetch(addressOf(short))
  expect([picture.headers.get("content-type"), await picture.bytes()]).toEqual(["image/png", photograph])
  expect(withShortUrl(part)).toEqual(short)

  const source = { type: "file", path: "a", text: { value: "@a", start: 0, end: 2 } } as const
  const quoted = { ...part, id: "prt_2", source }
  expect(withShortUrl(quoted)).toBe(quoted)
})

test("the memory of an image is released with its conversation, and the image can be shown again", async () => {
  const short = withShortUrl(part)
  releaseShortUrls([short])
  await expect(fetch(addressOf(short))).rejects.toThrow()
  expect((await fetch(addressOf(withShortUrl(part)))).ok).toBe(true)
})
