import { smallestChange } from "#common/latex/change.ts"

/** Returns the whole lines from the first to the last difference in both texts, and the number of the first. */
export function differingLines(stored: string, local: string) {
  const { from, to, insert } = smallestChange(stored, local) ?? { from: 0, to: 0, insert: "" }
  const linesBefore = stored.slice(0, from).split("\n")
  const head = linesBefore.at(-1) ?? ""
  const [tail = ""] = stored.slice(to).split("\n", 1)
  return { first: linesBefore.length, stored: head + stored.slice(from, to) + tail, local: head + insert + tail }
}
