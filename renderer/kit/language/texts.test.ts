/*
 * Compares the placeholders of the Chinese dictionaries with the English ones, and checks which
 * spaces around a placeholder survive when it is filled in.
 */
import { expect, test } from "vitest"
import { createTranslator, loadDictionary } from "#renderer/kit/language/texts.ts"

/**
 * Duplicates and order don't count, and a missing text has no placeholders.
 */
const placeholders = (text = "") => [...new Set(text.match(/{{\w+}}/g))].sort()

test.each(["zh", "zht"] as const)("every text in %s has the placeholders of the English one", async (locale) => {
  const [english, chinese] = await Promise.all([loadDictionary("en"), loadDictionary(locale)])
  const different = Object.keys(chinese).filter(
    (key) => `${placeholders(chinese[key])}` !== `${placeholders(english[key])}`
  )
  // An empty dictionary would otherwise pass, as it has nothing that differs.
  expect(Object.keys(chinese)).not.toHaveLength(0)
  expect(different).toEqual([])
})

// Only the spaces beside the placeholder can go: the one inside "校内 大模型" stays.
test.each([
  ["已连接 {{name}}", "DeepSeek", "已连接 DeepSeek"],
  ["已连接 {{name}}", "校内 大模型", "已连接校内 大模型"],
  ["{{name}} 的模型", "Qwen 千问", "Qwen 千问的模型"],
  ["在 {{name}} 中打开", "文件管理器", "在文件管理器中打开"],
  ["在 {{name}} 中打开", "《论文》（终稿）", "在《论文》（终稿）中打开"],
  ["Open in {{name}}", "文件管理器", "Open in 文件管理器"],
  ["{{name}} · 失败", "检索", "检索 · 失败"]
])("%s is filled in with %s", (text, name, expected) => {
  const { t } = createTranslator(
    () => ({ text }),
    () => "zh"
  )
  expect(t("text" as "error.chain.mcpFailed", { name })).toBe(expected)
})
