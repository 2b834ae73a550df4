import { expect, test } from "vitest"
import { loadDictionary } from "./texts.ts"

const placeholders = (text = "") => [...new Set(text.match(/{{\w+}}/g))].sort()

test.each(["zh", "zht"] as const)("every text in %s has the placeholders of the English one", async (locale) => {
  const [english, chinese] = await Promise.all([loadDictionary("en"), loadDictionary(locale)])
  const different = Object.keys(chinese).filter(
    (key) => `${placeholders(chinese[key])}` !== `${placeholders(english[key])}`
  )
  expect(Object.keys(chinese)).not.toHaveLength(0)
  expect(different).toEqual([])
})
