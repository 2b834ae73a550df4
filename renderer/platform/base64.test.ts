import { expect, test } from "vitest"
import { base64Decode, base64Encode, decode64 } from "#renderer/platform/base64.ts"

test.each(["%j can be encoded as one segment of a route, and decoded again", "???>>>a", "\uFEFFx", ""])(
  "%j goes through one segment of a route",
  (text) => {
    expect(base64Encode(text)).toMatch(/^[\w-]*$/)
    expect(base64Decode(base64Encode(text))).toBe(text)
  }
)

test.each(["%j decodes to undefined", "a*bc", undefined])("%j is no slug", (text) =>
  expect(decode64(text)).toBeUndefined()
)
