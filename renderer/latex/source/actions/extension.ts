export const isTextName = (path: string) => /\.(tex|bib|sty|cls|txt|md)$/i.test(path)

/** Renaming must not change the type of a file. */
export function latexRenameIssue(oldPath: string, newPath: string, isAsset: boolean) {
  if (isAsset) return extensionOf(oldPath) === extensionOf(newPath) ? undefined : "assetExtension"
  return isTextName(oldPath) && isTextName(newPath) ? undefined : "textExtension"
}

const extensionOf = (path: string) => /[^/](\.[^./]*)$/.exec(path)?.[1]?.toLowerCase()
