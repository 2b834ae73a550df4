/*
 * Checks that the tail decodes as GBK or UTF-8 although chunks and the byte limit split
 * characters.
 */
import { Readable } from "node:stream"
import { finished } from "node:stream/promises"
import { assert, it } from "vitest"
import { captureStderrTail } from "#server/runtime/process/stderr-tail.ts"

/** "'npx' 不是内部或外部命令" in GBK, as cmd.exe prints it on Chinese Windows. */
const gbk = "276e707827" + "20" + "b2bbcac7c4dab2bfbbf2cde2b2bfc3fcc1ee"

it.each([
  [Buffer.from(gbk, "hex"), "'npx' 不是内部或外部命令"],
  [Buffer.from(`${"x".repeat(100)}模型服务器没有找到端口`), "服务器没有找到端口"]
])("returns the last part of %o", async (bytes, expected) => {
  const output = Readable.from([bytes.subarray(0, 9), bytes.subarray(9)], { objectMode: false })
  // Keeps all 24 GBK bytes, but cuts 模 and a third of 型 off the UTF-8 text.
  const words = captureStderrTail(output, 29)
  await finished(output)
  assert.strictEqual(words(), expected)
})
