/*
 * Runs Base64 content through `decodeFileText` under different file names. An expected `undefined`
 * means that the content must come back with the same fields, still as bytes.
 */
import { expect, test } from "vitest"
import { decodeFileText } from "#renderer/session/panel/file/text.ts"

test.for([
  ["正文.tex", "1tDOxA==", "中文"],
  ["笔记.md", "1tDOxA==", "中文"],
  ["表.csv", "1tDOxA==", "中文"],
  ["表.csv", "//4tTg==", "中"],
  ["坏.csv", "1tAAxA==", undefined],
  ["表.xlsx", "1tDOxA==", undefined],
  ["图.png", "1tDOxA==", undefined]
] as const)("the file %s with the bytes %s is decoded as %s", ([path, content, text]) => {
  const file = { type: "binary", encoding: "base64", content, mimeType: "text/plain" } as const
  expect(decodeFileText(path, file)).toEqual(text === undefined ? file : { type: "text", content: text })
})
