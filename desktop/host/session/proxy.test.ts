import { expect, test } from "vitest"
import { parseMacSettings, parseWindowsSettings, routeTo } from "#desktop/host/session/proxy.ts"

const windows = (enabled: 0 | 1, server: string) =>
  parseWindowsSettings(
    [
      "",
      "HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings",
      "    User Agent    REG_SZ    Mozilla/4.0 (compatible; MSIE 8.0; Win32)",
      `    ProxyEnable    REG_DWORD    0x${enabled}`,
      `    ProxyServer    REG_SZ    ${server}`,
      "    ProxyOverride    REG_SZ    localhost;10.*;*.edu.cn;<local>",
      ""
    ].join("\r\n")
  )

const mac = (kind: string) =>
  parseMacSettings(`<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
    2 : 10.0.0.0/8
    3 : .edu.cn
  }
  ExcludeSimpleHostnames : 1
  FTPPassive : 1
  ${kind}Enable : 1
  ${kind}Port : 7890
  ${kind}Proxy : 127.0.0.1
  __SCOPED__ : <dictionary> {
    en0 : <dictionary> {
      HTTPSEnable : 1
      HTTPSPort : 1
      HTTPSProxy : 10.0.0.1
    }
  }
}
`)

const model = "https://api.example.com/v1"

test.each([
  [model, windows(1, "127.0.0.1:7890"), "PROXY 127.0.0.1:7890"],
  [model, windows(1, "http://127.0.0.1:7890/"), "PROXY 127.0.0.1:7890"],
  [model, windows(1, "http=a:1;https=b:2"), "PROXY b:2"],
  [model, windows(1, "http=a:1;socks=b:2"), "SOCKS5 b:2"],
  [model, windows(0, "127.0.0.1:7890"), "DIRECT"],
  [model, mac("HTTPS"), "PROXY 127.0.0.1:7890"],
  [model, mac("SOCKS"), "SOCKS5 127.0.0.1:7890"],
  [model, mac("HTTP"), "DIRECT"]
])("for %s and the settings %j, the route is %s", (address, settings, route) =>
  expect(routeTo(address, settings)).toBe(route)
)

test.each([
  ["http://localhost:11434/", true],
  ["http://127.0.0.1:1234/", true],
  ["http://[::1]:1234/", true],
  ["http://gpu/", true],
  ["http://10.1.2.3/", true],
  ["https://lib.example.edu.cn/", true],
  ["https://edu.cn.example.com/", false],
  ["https://110.1.2.3/", false]
])("the exceptions of both systems include %s: %s", (address, isDirect) => {
  const routes = [windows(1, "p:1"), mac("SOCKS")].map((settings) => routeTo(address, settings) === "DIRECT")
  expect(routes).toEqual([isDirect, isDirect])
})
