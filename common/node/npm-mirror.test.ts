import { expect, test } from "vitest"
import { currentMirror } from "#common/node/npm-mirror.mjs"

test.each([
  ["http://registry.npm.taobao.org", "https://registry.npmmirror.com"],
  ["https://npm.taobao.org/mirrors/electron/45.8.2/a.zip", "https://npmmirror.com/mirrors/electron/45.8.2/a.zip"],
  ["https://registry.npm.taobao.org.example/", "https://registry.npm.taobao.org.example/"],
  ["https://proxy.example/https://npm.taobao.org/", "https://proxy.example/https://npm.taobao.org/"]
])("%s is now at %s", (address, current) => expect(currentMirror(address)).toBe(current))
