/*
 * Checks inlineCodeKind with samples of each kind, and with near misses such as a slash command or
 * a decimal number that must get none.
 */
import { expect, test } from "vitest"
import { inlineCodeKind } from "#renderer/content/markdown/screen/inline-code.ts"

test.for([
  ["url", ["HTTPS://a.org/x y"]],
  ["path", ["sections/方法.tex", "./a", "C:\\work", "main.bib", "Makefile", ".gitignore"]],
  [undefined, ["ftp://a.org/x", "/", "/review", "a b.md", "f(a/b)", "np.mean", "0.05", "py"]]
] as const)("inline code has the kind %s", ([kind, texts]) => {
  expect(texts.map(inlineCodeKind)).toEqual(texts.map(() => kind))
})
