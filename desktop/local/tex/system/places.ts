// Without a sandbox, TeX may read only the project's files. ctex and many templates look for a file of the system,
// though, to recognize it and to choose its fonts. This shows them just these places, which hold nothing private.

import { existsSync } from "node:fs"
import { mkdir, symlink } from "node:fs/promises"
import { dirname, join, posix } from "node:path"

const PLACES = [
  "/dev/null",
  "/System/Library/Fonts",
  // Some templates use the Chinese fonts that come with Word.
  "/Applications/Microsoft Word.app/Contents/Resources/DFonts"
]
const FOLDER = "system"

/** A document can set `\input@path` itself, and an older LaTeX doesn't know the other list. */
const SEARCH_PLACES = [
  `\\makeatletter\\def\\input@path{{${FOLDER}/}}\\makeatother`,
  `\\ifdefined\\ExplSyntaxOn\\ExplSyntaxOn\\seq_put_right:Nn\\l_file_search_path_seq{${FOLDER}/}\\ExplSyntaxOff\\fi`
].join("")

/** TeX says so of each file that it may not read. */
const REFUSAL = /Not reading from (.+) \(openin_any = p\)/g

/**
 * Returns TeX's argument for the main file. It links the places into a folder among TeX's inputs, and adds that folder
 * to those in which LaTeX looks for a file that it can't open at its own path.
 */
export async function inputWithPlaces(inputs: string, file: string) {
  const places = PLACES.filter(existsSync)
  for (const place of places) {
    const link = join(inputs, FOLDER, place)
    if (existsSync(link)) continue
    await mkdir(dirname(link), { recursive: true })
    await symlink(place, link)
  }
  // \input can't take these characters in its argument.
  if (places.length === 0 || /[#{}]/.test(file)) return file
  return `${SEARCH_PLACES}\\input{"${file}"}`
}

/** The files outside the project that TeX has refused to read. It looks for each in several folders; one is named. */
export function refusedFiles(output: string) {
  const paths = Array.from(output.matchAll(REFUSAL), ([, path = ""]) => posix.normalize(path))
  // TeX looks there for the document's own .aux file too.
  const files = paths.filter((path) => !path.endsWith(".aux") && !PLACES.some((place) => path.startsWith(place)))
  return [...new Map(files.map((path) => [posix.basename(path), path])).values()]
}
