/*
 * Table tests for the address rules, which work on plain strings and need no browser. They cover
 * where one site ends and another begins, which host labels and path segments count as sign-in,
 * and which input is refused or normalized.
 */
import { expect, test } from "vitest"
import { isSameSite, isSignInAddress, webAddress } from "#desktop/browser/address.ts"

// In "lib.a.edu.cn", "cn" has two letters and "edu" is a registry label, so three labels are
// compared: "a.edu.cn" against "b.edu.cn".
test.for([
  ["lib.a.edu.cn", "id.b.edu.cn", false],
  ["lib.a.edu.cn", "id.a.edu.cn", true],
  ["www.a.com.cn", "www.b.com.cn", false],
  ["library.a.ac.uk", "idp.b.ac.uk", false],
  ["kns.cnki.net", "login.cnki.net", true],
  ["www.nature.com", "idp.nature.com", true],
  ["a.github.io", "b.github.io", false],
  ["127.0.0.1", "10.0.0.1", false],
  ["localhost", "localhost", true]
] as const)("%s and %s are the same site: %s", ([one, other, together]) => {
  // Scheme, port and path differ on purpose, since the host name alone decides.
  expect(isSameSite(`https://${one}/`, `http://${other}:8080/x`)).toBe(together)
})

// Patterns match a whole label or segment, so "author" and "login-habits" don't count.
test.for([
  ["https://id.b.edu.cn/consent", true],
  ["https://cas.a.edu.cn/", true],
  ["https://a.edu.cn/authserver/login?service=x", true],
  ["https://www.a.com/Login.aspx", true],
  ["https://www.a.com/Shibboleth.sso/Login", true],
  ["https://www.a.com/articles/login-habits", false],
  ["https://author.a.com/article/id/12", false],
  ["http://www.cas.cn/", false],
  ["https://passport.cas.cn/", true],
  ["about:blank", false]
] as const)("%s is a sign-in page: %s", ([address, expected]) => {
  expect(isSignInAddress(address)).toBe(expected)
})

test("only web addresses without credentials are opened", () => {
  const refused = [
    "file:///etc/passwd",
    "javascript:alert(1)",
    "https://user@a.com/",
    "a.com",
    undefined,
    "about:blank"
  ]
  expect(refused.map(webAddress)).toEqual(refused.map(() => undefined))
  expect(webAddress(" https://例子.中国/论文 ")).toBe("https://xn--fsqu00a.xn--fiqs8s/%E8%AE%BA%E6%96%87")
})
