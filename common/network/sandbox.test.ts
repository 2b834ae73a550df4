import { expect, test } from "vitest"
import { connectionAllowlist, sandboxAddress, siteOf } from "#common/network/sandbox.ts"

test.each([
  ["https://cdn.example/npm/a.js?b#c", "https://cdn.example"],
  ["wss://cdn.example/live", "https://cdn.example"],
  ["http://127.0.0.1:8080/a", "http://127.0.0.1:8080"],
  ["https://中文.example/", "https://xn--fiq228c.example"],
  // Each of these would stand for other sites too, or break the policy.
  ["https://*/a", undefined],
  ["https://*.example/a", undefined],
  ['https://a" "https:b.example/', undefined],
  ["https://a;b.example/", undefined],
  ["inline", undefined],
  ["data", undefined],
  ["mq://renderer/a.js", undefined]
])("the address %s leads to the site %s", (address, site) => expect(siteOf(address)).toBe(site))

test("the header names the allowed sites, and nothing that is not one", () => {
  const headerFor = (sites: readonly string[]) => connectionAllowlist(sandboxAddress(sites).replace(/^[^?]+/, ""))
  expect(headerFor([])).toBe("();redirects=allow")
  expect(headerFor(["https://a.example", "https://*"])).toBe('("https://a.example" "wss://a.example");redirects=allow')
})
