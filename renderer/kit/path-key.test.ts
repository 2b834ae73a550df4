/*
 * Checks that `pathKey` maps each path to its key and each key to itself, so normalising twice
 * changes nothing.
 */
import { expect, test } from "vitest"
import { pathKey } from "#renderer/kit/path-key.ts"

test.each([
  ["/home//Me/论文/", "/home/Me/论文"],
  ["c:\\Users\\me\\", "C:/Users/me"],
  ["c:", "C:/"],
  ["C:\\", "C:/"],
  ["\\\\srv\\share\\\\dir\\", "//srv/share/dir"],
  ["///a", "/a"],
  ["/", "/"],
  ["a:b/c/", "a:b/c"],
  ["", ""]
])("%j is keyed as %j", (path, key) => expect([pathKey(path), pathKey(key)]).toEqual([key, key]))
