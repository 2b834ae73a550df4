/*
 * Checks in two tables which links are parsed and which paths a link may name. Parsing only
 * extracts the folder and prompt, while the path check depends on the operating system, so each of
 * its rows names one.
 */
import { expect, test } from "vitest"
import { isPlainLocalPath, parseDeepLink } from "#renderer/layout/links/link.ts"

// An empty prompt is dropped, and "open-project" ignores its prompt. An empty folder, another host
// or text that isn't a URL gives undefined.
test.each([
  ["kestrune://new-session?directory=%2F论文&prompt=写引言", { directory: "/论文", prompt: "写引言" }],
  ["kestrune://new-session?directory=/a&prompt=", { directory: "/a" }],
  ["kestrune://open-project?directory=/a&prompt=x", { directory: "/a" }],
  ["kestrune://new-session?directory=", undefined],
  ["kestrune://settings?directory=/a", undefined],
  ["不是链接", undefined]
])("the link %s is parsed", (text, link) => expect(parseDeepLink(text)).toEqual(link))

// A name may start with two dots, as "..草稿" does, but a name that is just "." or ".." is refused.
test.each([
  ["linux", "/home/林/论文 2026", true],
  ["windows", "D:\\论文\\..草稿", true],
  ["windows", "\\\\host\\share", false],
  ["windows", "/\\host/share", false],
  ["windows", "\\??\\UNC\\host\\share", false],
  ["windows", "C:论文", false],
  ["linux", "//host/share", false],
  ["macos", "/net/host/share", false],
  ["macos", "/./net/host/share", false],
  ["linux", "论文", false],
  ["linux", "/home/林/论文/../../../tmp/x", false],
  ["linux", "/tmp/\u202e文论", false],
  ["linux", "/home/林\n/x", false]
] as const)("on %s, a link may name %j: %s", (os, path, allowed) => expect(isPlainLocalPath(path, os)).toBe(allowed))
