import { expect, test } from "vitest"
import { joinAccents } from "#desktop/local/knowledge/parse/accents.ts"

test("a name is found as it is written, and code stays as it is", () => {
  expect(joinAccents("M¨uller, Garc´ıa, Universit`a, Fran¸cois, Hoˇrava, Erd˝os, ˚Angstr¨om, ´Etienne")).toBe(
    "Müller, García, Università, François, Hořava, Erdős, Ångström, Étienne"
  )
  expect(joinAccents("`ls` and ˆ2, ´陆听澜")).toBe("`ls` and ˆ2, ´陆听澜")
})
