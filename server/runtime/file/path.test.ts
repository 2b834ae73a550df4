import { assert, describe, it } from "vitest"
import {
  contains,
  findInvalidName,
  hostOf,
  isSamePath,
  normalizePath,
  normalizePathPattern,
  windowsPath,
  withoutStream
} from "#server/runtime/file/path.ts"
import { combineRealPaths } from "#server/runtime/file/real-path.ts"

const B = String.raw

describe("on Windows", () => {
  it.each([
    [B`C:\论文`, B`c:\论文\第一章.tex`, true],
    [B`C:\Papers`, "c:/papers", true],
    [B`C:\Papers`, B`C:\Papers 2`, false],
    [B`C:\Papers`, B`C:\Papers\..x`, true],
    [B`C:\Papers`, B`D:\Papers\a`, false],
    [B`\\nas\share`, B`\\NAS\share\a`, true],
    [B`C:\Papers`, B`\\nas\share\Papers`, false]
  ])("%s contains %s: %s", (parent, path, expected) => assert.strictEqual(contains(parent, path, "win32"), expected))

  it.each([
    [B`\\NAS\share\a`, "nas"],
    ["//nas/share", "nas"],
    [B`\??\UNC\nas\share`, "unc"],
    [B`C:\nas\share`, undefined]
  ])("%s is on the computer %s", (path, host) => assert.strictEqual(hostOf(path, "win32"), host))

  it("ignores case and slashes when it compares paths", () => {
    assert.isTrue(isSamePath(B`C:\Papers`, "c:/papers/", "win32"))
    assert.isFalse(isSamePath("/Papers", "/papers", "linux"))
  })

  it.each([
    ["/c/Users/安/a b.tex", B`C:\Users\安\a b.tex`],
    ["/cygdrive/d", "D:\\"],
    ["/mnt/e/x/", B`E:\x`],
    ["/C:/x", B`C:\x`],
    ["/usr/bin/bash", "/usr/bin/bash"],
    ["c/x", "c/x"],
    [B`C:\x`, B`C:\x`]
  ])("converts %s to %s", (text, expected) => assert.strictEqual(windowsPath(text, "win32"), expected))

  it.each([
    [B`C:\papers\A`, B`C:\Papers\a`, B`C:\Papers\a`],
    [B`C:\Users\ANNZHA~1\a`, B`C:\Users\Ann Zhang\a`, B`C:\Users\Ann Zhang\a`],
    [B`z:\papers`, B`\\nas\ann\Papers`, B`Z:\Papers`]
  ])("%s, for which the system returns %s, becomes %s", (followed, named, expected) =>
    assert.strictEqual(combineRealPaths(followed, named, "win32"), expected)
  )

  it.each([
    ["c:/Users/ann/../bob/", B`C:\Users\bob`],
    [B`\\?\c:\long\path`, B`C:\long\path`],
    [B`\\?\UNC\nas\share\a`, B`\\nas\share\a`],
    ["d:/", "D:\\"]
  ])("normalises %s to %s", (path, expected) => assert.strictEqual(normalizePath(path, "win32"), expected))

  it.each([
    ["*", "*"],
    ["c:/*", B`C:\*`],
    [B`c:\a b/*`, B`C:\a b\*`],
    ["c:/a/b.tex", B`C:\a\b.tex`]
  ])("normalises the pattern %s to %s", (pattern, expected) =>
    assert.strictEqual(normalizePathPattern(pattern, "win32"), expected)
  )

  it.each([
    [B`C:\a\.env::$DATA`, B`C:\a\.env`],
    [B`C:\a\.env:x`, B`C:\a\.env`],
    [B`C:\a\.env`, B`C:\a\.env`]
  ])("%s refers to the file %s", (path, expected) => assert.strictEqual(withoutStream(path, "win32"), expected))

  it.each([
    [B`C:\papers\nul`, "nul"],
    [B`C:\papers\Aux.tex`, "Aux.tex"],
    [B`C:\papers\con\a.tex`, "con"],
    ["C:/papers/a: b.md", "a: b.md"],
    [B`C:\papers\what?.md`, "what?.md"],
    [B`C:\papers\draft.`, "draft."],
    [`C:\\papers\\${"论".repeat(256)}`, "论".repeat(256)],
    [`C:\\papers\\${"论".repeat(255)}`, undefined],
    [B`C:\papers\console.tex`, undefined],
    [B`C:\论文\..\.git\第 1 章 (终稿).tex`, undefined],
    [B`\\nas\share\a.tex`, undefined]
  ])("the invalid name in %s is %s", (path, expected) => assert.strictEqual(findInvalidName(path, "win32"), expected))
})

it("doesn't change paths on other systems", () => {
  for (const path of ["/c/x", "/a/../b/*", "nul", "a:b?"]) {
    assert.strictEqual(windowsPath(path, "linux"), path)
    assert.strictEqual(normalizePath(path, "linux"), path)
    assert.strictEqual(normalizePathPattern(path, "linux"), path)
    assert.isUndefined(findInvalidName(path, "linux"))
  }
  assert.isFalse(contains("/Papers", "/papers/a", "linux"))
})

it.each([
  ["/net/nas/a", "nas"],
  ["/papers/../net/nas", "nas"],
  ["/proc/self/root/net/nas/a", "nas"],
  ["/papers/net/nas", undefined],
  ["/net", undefined]
])("elsewhere, %s is on the computer %s", (path, host) => assert.strictEqual(hostOf(path, "linux"), host))
