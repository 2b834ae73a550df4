import { expect, test } from "vitest"
import { joinAccents, moveAccents } from "#common/document/pdf/accents.ts"

test("accents are joined with their letters in names, and left alone in code", () => {
  expect(joinAccents("M¨uller, Garc´ıa, Universit`a, Fran¸cois, Hoˇrava, Erd˝os, ˚Angstr¨om, ´Etienne")).toBe(
    "Müller, García, Università, François, Hořava, Erdős, Ångström, Étienne"
  )
  expect(joinAccents("`ls` and ˆ2, ´陆听澜")).toBe("`ls` and ˆ2, ´陆听澜")
})

test("a sign that TeX strikes out by a slash before it keeps its meaning", () => {
  expect(joinAccents("x\u0338 = y, u\u0338\n= v, a \u0338∈ b, and c ≠ d")).toBe("x ≠ y, u ≠ v, a ∉ b, and c ≠ d")
})

test("signs that TeX draws of two others are one", () => {
  expect(joinAccents("f : x ↦ → x^2, G ∼= H, z /∈ S, and 45^◦ at −40 ^◦C")).toBe(
    "f : x ↦ x^2, G ≅ H, z ∉ S, and 45° at −40 °C"
  )
  expect(joinAccents("f^◦ → g, a/b ∈ S, and x ∼ y = z")).toBe("f^◦ → g, a/b ∈ S, and x ∼ y = z")
})

test("an accent that is drawn before its letter in a formula stands behind it", () => {
  const read = (...texts: string[]) =>
    moveAccents(texts.map((str) => ({ str })))
      .map(({ str }) => str)
      .join("|")
  expect(read("𝑥 −\u0304 𝑦", "= 𝑒\u0302", "", "𝛽", "|\u20d7\u20d7\u20d7𝑂𝑃|")).toBe(
    "𝑥 − 𝑦\u0304|= 𝑒||𝛽\u0302||𝑂𝑃\u20d7|"
  )
  expect(read("𝑥\u0304 𝑦", "café 𝑧")).toBe("𝑥\u0304 𝑦|café 𝑧")
})
