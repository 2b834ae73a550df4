/*
 * Checks that accents and slashes set as separate characters are joined with their signs.
 */
import { expect, test } from "vitest"
import { joinAccents } from "#common/document/accents.ts"

test("accents are joined with their letters in names, and left alone in code", () => {
  expect(joinAccents("M¨uller, Garc´ıa, Universit`a, Fran¸cois, Hoˇrava, Erd˝os, ˚Angstr¨om, ´Etienne")).toBe(
    "Müller, García, Università, François, Hořava, Erdős, Ångström, Étienne"
  )
  // A backtick needs a letter before it, and every accent a Latin letter behind it.
  expect(joinAccents("`ls` and ˆ2, ´陆听澜")).toBe("`ls` and ˆ2, ´陆听澜")
})

test("a sign that TeX strikes out by a slash before it keeps its meaning", () => {
  expect(joinAccents("x\u0338 = y, a \u0338∈ b, and c ≠ d")).toBe("x ≠ y, a ∉ b, and c ≠ d")
})
