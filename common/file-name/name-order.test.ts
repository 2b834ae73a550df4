import { assert, test } from "vitest"
import { compareNames } from "#common/file-name/name-order.ts"

test("Chinese names are sorted by their pinyin, also on an English system", () => {
  const names = ["重庆.csv", "上海.csv", "阿里.csv", "北京.csv"]
  assert.deepStrictEqual(names.toSorted(compareNames), ["阿里.csv", "北京.csv", "重庆.csv", "上海.csv"])
})
