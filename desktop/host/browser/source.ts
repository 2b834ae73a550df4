import { readFileSync } from "node:fs"
import { stripTypeScriptTypes } from "node:module"

const sources = new Map<string, string>()

/** A TypeScript file of the folder `page`, as the JavaScript that the browser can run. */
export function pageSource(path: string): string {
  const source =
    sources.get(path) ?? stripTypeScriptTypes(readFileSync(new URL(`../page/${path}`, import.meta.url), "utf8"))
  sources.set(path, source)
  return source
}
