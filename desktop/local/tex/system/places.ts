// Without a sandbox, TeX may read only the project's files. ctex and many templates look for a file of the system,
// though, to recognize it and to choose its fonts. This shows them just these places, which hold nothing private.

import { existsSync } from "node:fs"
import { mkdir, symlink } from "node:fs/promises"
import { dirname, join } from "node:path"

const PLACES = [
  "/dev/null",
  "/System/Library/Fonts",
  // Some templates use the Chinese fonts that come with Word.
  "/Applications/Microsoft Word.app/Contents/Resources/DFonts"
]
const FOLDER = "system"

/** TeX says so of each file that it may not read. */
const REFUSAL = /Not reading from (.+) \(openin_any = p\)/g

/**
 * Returns TeX's argument for the main file. It links the places into a folder among TeX's inputs, and names that folder
 * in `\input@path`. There, LaTeX looks for a file that it can't open at its own path.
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
  return `\\makeatletter\\def\\input@path{{${FOLDER}/}}\\makeatother\\input{"${file}"}`
}

/** The files outside the project that TeX has refused to read. */
export const refusedFiles = (output: string) =>
  [...new Set(Array.from(output.matchAll(REFUSAL), ([, path = ""]) => path))].filter(
    (path) => !PLACES.some((place) => path.startsWith(place))
  )
