import { readFileSync } from "node:fs"
import { join } from "node:path"

export function writingPage({ pathname }: URL) {
  if (pathname === "/" || pathname === "/latex") return readFileSync(join(import.meta.dirname, "writing.html"), "utf8")
  // The site's list of requests has the text.
  return pathname === "/save" ? "" : undefined
}
