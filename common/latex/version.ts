import { listOf, parseJson } from "#common/json.ts"

/** Identifies the text that a manuscript review is based on. */
export const latexReviewVersion = (path: string, version: number) => JSON.stringify([path, version])

export function parseLatexReviewVersion(text: string) {
  const [path, version] = listOf(parseJson(text))
  return { path, version }
}
