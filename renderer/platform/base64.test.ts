import { expect, test } from "vitest"
import { base64Decode, base64Encode, decode64 } from "#renderer/platform/base64.ts"

test.each(["/home/论文/𠮷", "???>>>a", "\uFEFFx", ""])("%j goes through one segment of a route", (text) => {
  expect(base64Encode(text)).toMatch(/^[\w-]*$/)
  expect(base64Decode(base64Encode(text))).toBe(text)
})

test.each(["a", "a*bc", undefined])("%j is no slug", (text) => expect(decode64(text)).toBeUndefined())
