export const isTextName = (path: string) => /\.(tex|bib|sty|cls|txt|md)$/i.test(path)

/** A new name must not change what kind of file it is. */
export function latexRenameIssue(oldPath: string, newPath: string, isAsset: boolean) {
  if (isAsset) return extensionOf(oldPath) === extensionOf(newPath) ? undefined : "assetExtension"
  return isTextName(oldPath) && isTextName(newPath) ? undefined : "textExtension"
}

const extensionOf = (path: string) => /[^/](\.[^./]*)$/.exec(path)?.[1]?.toLowerCase()
