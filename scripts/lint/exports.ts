// Lists the exports that no other file uses. Part of `npm run check`.

import { execFileSync } from "node:child_process"
import { existsSync, readFileSync } from "node:fs"
import { dirname, join } from "node:path/posix"

const CHECKED = /^(common|server|desktop|renderer(?!\/test))\//
const DECLARATION = /^export (?:declare )?(?:async )?(?:function\*?|const|let|class|interface|type) (\w+)/gm

const listed = execFileSync("git", ["ls-files", "-co", "--exclude-standard", "*.ts", "*.tsx"], { encoding: "utf8" })
const paths = listed.split("\n").filter((path) => path && existsSync(path))
const files = new Map(paths.map((path) => [path, readFileSync(path, "utf8")]))

/**
 * By file, the texts of its importers. A file that is loaded with `import()` may pass its exports on, so for it every
 * text counts.
 */
const importerTexts = new Map<string, string[]>()
for (const [path, text] of files)
  for (const [, dynamicImport, name = ""] of text.matchAll(/(\bimport\([^"()]*)?"([.#][^"\s]*\/[^"\s]+)"/g)) {
    const target = name.startsWith("#") ? name.slice(1) : join(dirname(path), name)
    const texts = dynamicImport
      ? [...files.keys()].filter((other) => other !== target).map((other) => files.get(other)!)
      : [text]
    importerTexts.set(target, [...(importerTexts.get(target) ?? []), ...texts])
  }

const unused = paths
  .filter((path) => CHECKED.test(path))
  .flatMap((path) =>
    [...files.get(path)!.matchAll(DECLARATION)]
      .map(([, name = ""]) => name)
      .filter((name) => !importerTexts.get(path)?.some((text) => new RegExp(`\\b${name}\\b`).test(text)))
      .map((name) => `${path}: nobody imports ${name}`)
  )
if (unused.length > 0) console.error(unused.join("\n"))
process.exitCode = unused.length === 0 ? 0 : 1
