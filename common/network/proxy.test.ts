import { expect, test } from "vitest"
import { isInNetwork, proxyFor, proxyLogin } from "#common/network/proxy.ts"

test.each([
  [{ https_proxy: " 127.0.0.1:7890 ", ALL_PROXY: "socks5://h:1" }, "http://127.0.0.1:7890"],
  [{ HTTPS_PROXY: "", http_proxy: "http://h:1", ALL_PROXY: "socks5h://h:2" }, "socks5://h:2"],
  [{ http_proxy: "http://h:1" }, ""]
])("of %j, https goes through %j", (environment, proxy) => expect(proxyFor("https", environment)).toBe(proxy))

test.for([
  ["http://li:secret@proxy.test:3128", "proxy.test", 3128, "li", "secret"],
  ["li:secret@Proxy.test:3128", "proxy.test", 3128, "li", "secret"],
  ["http://%E6%9D%8E:a%40b%25@proxy.test", "proxy.test", 80, "李", "a@b%"],
  ["https://li:100%@proxy.test", "proxy.test", 443, "li", "100%"],
  ["http://li:%C0%EE@proxy.test", "proxy.test", 80, "li", "��"],
  ["http://li:secret@proxy.test:3128", "proxy.test", 8080],
  ["http://li:secret@proxy.test:3128", "other.test", 3128],
  ["http://proxy.test:3128", "proxy.test", 3128],
  ["", "proxy.test", 3128]
] as const)("the login of the proxy %s for %s:%i", ([HTTPS_PROXY, host, port, username, password]) => {
  expect(proxyLogin(host, port, { HTTPS_PROXY })).toEqual(username && { username, password })
})

test.each([
  ["10.8.0.2", "10.0.0.0/8", true],
  ["192.168.1.9", "192.168/16", true],
  ["192.168.1.9", "192.168.0.0/24", false],
  ["10.8.0.2", "10.8.0.2", false],
  ["10.8.0.2", "10.0.0.0/99", false],
  ["10.8.0.2", "999/8", false],
  ["10.example.com", "10.0.0.0/8", false]
])("whether %s is in the network %s: %s", (host, network, isInside) =>
  expect(isInNetwork(host, network)).toBe(isInside)
)
