/*
 * Draws a line icon for a path by testing its extension against an ordered list of patterns, whose
 * names are the keys of the table of Lucide drawings. A directory skips the patterns and depends
 * only on whether it is expanded.
 */
import * as lucide from "lucide-static"
import { splitProps } from "solid-js"
import { Glyph, type GlyphProps } from "../icon.tsx"
import "./file-icon.css"

/** The quiet line icons of a LaTeX project's files. */
export function FileTypeIconV2(
  props: Omit<GlyphProps, "path"> & { path: string; directory?: boolean; expanded?: boolean }
) {
  const [own, rest] = splitProps(props, ["path", "directory", "expanded"])
  const type = () => (own.directory ? (own.expanded ? "FolderOpen" : "Folder") : fileType(own.path))
  return <Glyph drawing={drawings[type()]} data-file-type={type()} {...rest} />
}

/**
 * The first pattern that fits wins, and only the end of the path counts: "a.tar.gz" is a "Zip"
 * through its ".gz", while "Makefile" fits none and becomes "File".
 */
export const fileType = (path: string) => extensions.find(([, pattern]) => pattern.test(path))?.[0] ?? "File"

const extensions = [
  ["Tex", /\.(tex|sty|cls)$/i],
  ["Bibliography", /\.bib$/i],
  ["BibtexStyle", /\.bst$/i],
  ["Pdf", /\.pdf$/i],
  ["Image", /\.(png|jpe?g|gif|webp|svg|avif|bmp|tiff?|eps|ico)$/i],
  ["Font", /\.(ttf|otf|woff2?)$/i],
  ["Zip", /\.(zip|tar|t?gz|bz2|xz|7z|rar)$/i]
] as const

/**
 * Needs a key for each name in `extensions`, and for the three names that have no pattern.
 */
const drawings = {
  Tex: lucide.FileText,
  Bibliography: lucide.BookMarked,
  BibtexStyle: lucide.FileCog,
  Pdf: lucide.BookOpenText,
  Image: lucide.FileImage,
  Font: lucide.FileType,
  Zip: lucide.FileArchive,
  File: lucide.File,
  Folder: lucide.Folder,
  FolderOpen: lucide.FolderOpen
}
