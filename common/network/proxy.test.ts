import { expect, test } from "vitest"
import { isInNetwork, proxyFor } from "#common/network/proxy.ts"

test.each([
  [{ https_proxy: " 127.0.0.1:7890 ", ALL_PROXY: "socks5://h:1" }, "http://127.0.0.1:7890"],
  [{ HTTPS_PROXY: "", http_proxy: "http://h:1", ALL_PROXY: "socks5h://h:2" }, "socks5://h:2"],
  [{ http_proxy: "http://h:1" }, ""]
])("of %j, https goes through %j", (environment, proxy) => expect(proxyFor("https", environment)).toBe(proxy))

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
