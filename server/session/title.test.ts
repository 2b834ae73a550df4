import { assert, it } from "vitest"
import { titleFrom } from "#server/session/title.ts"

it.each([
  ["<think>\n简短一些。\n</think>\n\n白鹭过冬", "白鹭过冬"],
  ["The prompt has opened the thought.\n</think>\n白鹭过冬", "白鹭过冬"],
  ["<think>It never comes to an end", undefined],
  ["\n 白鹭过冬 \n它们飞往南方。", "白鹭过冬"]
])("finds the title after the reasoning in %j", (said, title) => assert.strictEqual(titleFrom(said), title))
