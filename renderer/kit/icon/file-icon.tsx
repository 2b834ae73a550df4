import * as lucide from "lucide-static"
import { splitProps } from "solid-js"
import { fileTypeOf } from "#common/file-name/file-type.ts"
import { Glyph, type GlyphProps } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import { getFilename } from "#renderer/kit/path.ts"
import "./file-icon.css"

interface FileIconProps extends GlyphProps {
  node: { path: string; type: "file" | "directory" }
  expanded?: boolean
  /** Uses the text colour instead of the colour of the file type. */
  mono?: boolean
}

/** The icon for files in lists, tabs and trees alike. */
export function FileIcon(props: FileIconProps) {
  const [own, rest] = splitProps(props, ["node", "expanded", "mono"])
  const folder = () => (own.expanded ? "FolderOpen" : "Folder")
  const type = () => (own.node.type === "directory" ? folder() : fileType(own.node.path))
  return (
    <Glyph
      drawing={drawings[type()]}
      {...rest}
      data-component="file-icon"
      data-file-type={type()}
      data-mono={flag(own.mono)}
    />
  )
}

/** Icon and name on a file's tab. The icon is coloured while the tab is active or hovered. */
export const FileVisual = (props: { path: string; active?: boolean; temporary?: boolean }) => (
  <span data-component="file-visual" data-temporary={flag(props.temporary)}>
    <FileIcon node={{ path: props.path, type: "file" }} mono={!props.active} />
    <span data-slot="file-visual-name">{getFilename(props.path)}</span>
  </span>
)

export const fileType = (path: string) => fileTypeOf(path)?.kind ?? "File"

const drawings = {
  Tex: lucide.FileText,
  Bibliography: lucide.BookMarked,
  BibtexStyle: lucide.FileCog,
  Pdf: lucide.BookOpenText,
  Word: lucide.FileText,
  Sheet: lucide.FileSpreadsheet,
  Deck: lucide.Presentation,
  Image: lucide.FileImage,
  Text: lucide.FileText,
  Data: lucide.Database,
  Code: lucide.FileCode,
  Audio: lucide.FileMusic,
  Video: lucide.FilePlay,
  Font: lucide.FileType,
  Zip: lucide.FileArchive,
  File: lucide.File,
  Folder: lucide.Folder,
  FolderOpen: lucide.FolderOpen
}
