export const isTextName = (path: string) => /\.(tex|ltx|bib|sty|cls|txt|md)$/i.test(path)

/** A file keeps its extension. A text can also get that of another kind of text. */
export function latexRenameIssue(oldPath: string, newPath: string, isAsset: boolean) {
  if (extensionOf(oldPath) === extensionOf(newPath)) return undefined
  if (isAsset) return "assetExtension"
  return isTextName(newPath) ? undefined : "textExtension"
}

const extensionOf = (path: string) => /[^/](\.[^./]*)$/.exec(path)?.[1]?.toLowerCase()
