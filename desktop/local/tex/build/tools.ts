// Which of BibTeX, Biber and MakeIndex a pass of the engine has left work for.

import { posix } from "node:path"
import type { BuildFolder } from "#desktop/local/tex/build/folder.ts"

export interface ToolRun {
  program: "bibtex" | "biber" | "makeindex"
  /** Relative to the working directory. It begins with "./", since a document chooses it and could make it an option. */
  argument: string
  output: string
  /** While this stays the same, the tool need not run again. Nothing when there is nothing to list. */
  inputDigest: string | undefined
}

interface Pass {
  folder: BuildFolder
  directory: string
  log: string
}

const BIBTEX_LINE = /^\\(?:citation|bibdata|bibstyle)\{.*$/gm
const INCLUDED = /^\\@input\{(.+)\}\r?$/gm

export async function toolRuns(pass: Pass) {
  const { folder, directory } = pass
  const files = await folder.list()
  const databases = files.filter((path) => /\.(bib|bst)$/i.test(path))
  const hasDatabase = databases.some((path) => /\.bib$/i.test(path) && folder.isSource(path))
  // TeX puts quotes around a name with a blank in it.
  const log = pass.log.replaceAll('"', "")
  const runs: ToolRun[] = []

  for (const path of files) {
    const [, stem, ending] = /^(.+)\.(aux|idx)$/.exec(path) ?? []
    if (stem === undefined) continue
    const name = posix.relative(`/${directory}`, `/${stem}`)
    if (ending === "idx") {
      const inputDigest = await folder.digest([path])
      if (!folder.isSource(path))
        runs.push({ program: "makeindex", argument: `./${name}.idx`, output: `${stem}.ind`, inputDigest })
      continue
    }

    // Chapters have auxiliary files too. Only the log tells whose bibliography the document reads, or misses.
    const bibliography = { argument: `./${name}`, output: `${stem}.bbl` }
    if (![" ", "(", "/"].some((before) => log.includes(`${before}${name}.bbl`))) continue
    // Preprint servers hand out the finished bibliography without its database.
    if (folder.isSource(bibliography.output) && !hasDatabase) continue
    const requests = (await withIncluded(path, files, pass)).match(BIBTEX_LINE)?.join("\n") ?? ""
    if (requests.includes("\\bibdata")) {
      const inputDigest = requests.includes("\\citation") ? await folder.digest(databases, requests) : undefined
      runs.push({ program: "bibtex", ...bibliography, inputDigest })
    } else if (files.includes(`${stem}.bcf`))
      runs.push({ program: "biber", ...bibliography, inputDigest: await folder.digest([`${stem}.bcf`, ...databases]) })
  }
  return runs
}

/** `\include` can't be nested, so one level is all. */
async function withIncluded(path: string, files: readonly string[], { folder, directory }: Pass) {
  const text = await folder.text(path)
  const named = [...text.matchAll(INCLUDED)].map(([, name = ""]) => posix.join(directory, name.replaceAll('"', "")))
  const included = [...new Set(named)].filter((other) => files.includes(other))
  return [text, ...(await Promise.all(included.map(folder.text)))].join("\n")
}
