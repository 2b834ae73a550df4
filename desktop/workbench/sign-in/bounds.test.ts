import { expect, test } from "vitest"
import { isWithinSignIn, WECHAT_ORIGIN, wechatSelfRedirect } from "#desktop/workbench/sign-in/bounds.ts"

test.each([
  ["https://auth.example.test/callback?code=1", true],
  [`${WECHAT_ORIGIN}/connect/qrconnect`, true],
  ["https://auth.example.test.evil.test/", false],
  ["https://someone@auth.example.test/", false],
  ["http://auth.example.test/", false],
  ["blob:https://auth.example.test/1", false],
  ["file:///etc/passwd", false]
])("%s may be shown: %s", (address, expected) => {
  expect(isWithinSignIn(address, ["https://auth.example.test/auth/v1"])).toBe(expected)
})

test("only the QR page gets the self-redirect switch, and only once", () => {
  const changed = wechatSelfRedirect(`${WECHAT_ORIGIN}/connect/qrconnect?appid=1&self_redirect=false#wechat_redirect`)
  expect(changed).toBe(`${WECHAT_ORIGIN}/connect/qrconnect?appid=1&self_redirect=true#wechat_redirect`)
  for (const address of [`${changed}`, `${WECHAT_ORIGIN}/other`, "https://evil.test/connect/qrconnect", ""])
    expect(wechatSelfRedirect(address)).toBeUndefined()
})
