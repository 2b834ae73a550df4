import { readFileSync } from "node:fs"
import { stripTypeScriptTypes } from "node:module"

const sources = new Map<string, string>()

/** Converts a TypeScript file of the folder `page` to JavaScript for the browser. */
export function pageSource(path: string): string {
  const source = sources.get(path) ?? compile(readFileSync(new URL(`../page/${path}`, import.meta.url), "utf8"))
  sources.set(path, source)
  return source
}

/** Replaces imports from the project's root, which the browser can't resolve. It loads the frame's files from "/". */
const compile = (source: string) => stripTypeScriptTypes(source).replaceAll('"#desktop/host/page/frame/', '"/')
