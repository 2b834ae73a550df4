import { assert, test } from "vitest"
import { makeSizeLimitedMap } from "#server/history/message/size-limited-map.ts"

test("the oldest entries are dropped when a new one exceeds the size limit", () => {
  const map = makeSizeLimitedMap<string>(10)
  const kept = () => ["a", "b", "c"].filter((key) => map.get(key) !== undefined).join("")
  map.set("a", "一", 4)
  map.set("b", "二", 4)
  map.set("a", "三", 6)
  assert.deepStrictEqual([kept(), map.get("a")], ["ab", "三"])
  map.set("c", "四", 4)
  assert.strictEqual(kept(), "ac")
  map.remove("a")
  map.set("b", "五", 6)
  assert.strictEqual(kept(), "bc")
  map.set("a", "六", 11)
  assert.strictEqual(kept(), "")
  map.set("b", "七", 10)
  assert.strictEqual(kept(), "b")
})
