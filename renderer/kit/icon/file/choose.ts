// The tables of the icon set are large: only `import()` this file.

import { fileExtensions, fileNames, folderNames, light } from "material-icon-theme/dist/material-icons.json"
import { getFilename } from "#renderer/kit/path.ts"

export function chooseIconName(path: string, type: "file" | "directory", expanded = false) {
  const name = getFilename(path).toLowerCase()
  if (type === "file")
    return find(ICON_MAPS.fileNames, [name]) ?? find(ICON_MAPS.fileExtensions, dottedSuffixesDesc(name)) ?? "file"
  const folder = find(ICON_MAPS.folderNames, [name, `.${name}`, `_${name}`, `__${name}__`]) ?? "folder"
  return expanded ? `${folder}-open` : folder
}

/** Pale icons have a second drawing for light backgrounds. */
export const onLight = (icon: string) => (lightIcons.has(`${icon}_light`) ? `${icon}_light` : icon)

/** The set is made for programmers; in a researcher's folder these mean something else, or are missing. */
const scholarly = {
  caj: "pdf",
  wps: "word",
  et: "table",
  dps: "powerpoint",
  ris: "bibliography",
  enw: "bibliography",
  nbib: "bibliography",
  dta: "database",
  sav: "database",
  rds: "database",
  rdata: "database",
  do: "document",
  m: "matlab",
  mat: "matlab"
}

const lowerCase = (table: Record<string, string>) =>
  new Map(Object.entries(table).map(([name, icon]) => [name.toLowerCase(), icon]))

const ICON_MAPS = {
  folderNames: lowerCase(folderNames),
  fileNames: lowerCase(fileNames),
  fileExtensions: lowerCase({ ...fileExtensions, ...scholarly })
}

const lightIcons = new Set(Object.values(light).flatMap((table) => Object.values(table)))

const find = (table: Map<string, string>, names: string[]) => names.map((name) => table.get(name)).find(Boolean)

/** "a.final.tex", "final.tex", "tex". */
const dottedSuffixesDesc = (name: string) => name.split(".").map((_, index, parts) => parts.slice(index).join("."))
