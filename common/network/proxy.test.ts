import { expect, test } from "vitest"
import { proxyFor } from "#common/network/proxy.ts"

test.each([
  [{ https_proxy: " 127.0.0.1:7890 ", ALL_PROXY: "socks5://h:1" }, "http://127.0.0.1:7890"],
  [{ HTTPS_PROXY: "", http_proxy: "http://h:1", ALL_PROXY: "socks5h://h:2" }, "socks5://h:2"],
  [{ http_proxy: "http://h:1" }, ""]
])("of %j, https goes through %j", (environment, proxy) => expect(proxyFor("https", environment)).toBe(proxy))
