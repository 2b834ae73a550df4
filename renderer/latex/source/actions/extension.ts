const TEXT_NAME = /\.(tex|bib|sty|cls|txt|md)$/i

/** A new name must not change what kind of file it is. */
export function latexRenameIssue(oldPath: string, newPath: string, isAsset: boolean) {
  if (isAsset) return extensionOf(oldPath) === extensionOf(newPath) ? undefined : "assetExtension"
  return TEXT_NAME.test(oldPath) && TEXT_NAME.test(newPath) ? undefined : "textExtension"
}

const extensionOf = (path: string) => /[^/](\.[^./]*)$/.exec(path)?.[1]?.toLowerCase()
