/*
 * Checks which addresses the sign-in window accepts, and how the address of the QR page is
 * rewritten.
 */
import { expect, test } from "vitest"
import { isSignInAddress, WECHAT_ORIGIN, wechatSelfRedirect } from "#desktop/workbench/sign-in/bounds.ts"

test.each([
  ["https://auth.example.test/callback?code=1", true],
  [`${WECHAT_ORIGIN}/connect/qrconnect`, true],
  ["https://auth.example.test.evil.test/", false],
  ["https://someone@auth.example.test/", false],
  ["http://auth.example.test/", false],
  ["blob:https://auth.example.test/1", false],
  ["file:///etc/passwd", false]
])("%s is allowed in the sign-in window: %s", (address, expected) => {
  // Only origins are compared, so the path /auth/v1 doesn't restrict the callback. The blob
  // address has the allowed origin too, and is refused only for its scheme.
  expect(isSignInAddress(address, ["https://auth.example.test/auth/v1"])).toBe(expected)
})

test("self_redirect is only set for the QR page, and only if it isn't set yet", () => {
  const changed = wechatSelfRedirect(`${WECHAT_ORIGIN}/connect/qrconnect?appid=1&self_redirect=false#wechat_redirect`)
  expect(changed).toBe(`${WECHAT_ORIGIN}/connect/qrconnect?appid=1&self_redirect=true#wechat_redirect`)
  // The first address is the result from above: a rewritten request must not be redirected again,
  // or it would loop.
  for (const address of [`${changed}`, `${WECHAT_ORIGIN}/other`, "https://evil.test/connect/qrconnect", ""])
    expect(wechatSelfRedirect(address)).toBeUndefined()
})
