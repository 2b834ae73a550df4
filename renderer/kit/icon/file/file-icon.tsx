import { createMemo, createSignal, splitProps } from "solid-js"
import { getFilename } from "#renderer/kit/path.ts"
import { flag } from "../../part.ts"
import type * as Choose from "./choose.ts"
import { Picture, type PictureProps } from "./picture.tsx"
import "./file-icon.css"

interface FileIconProps extends PictureProps {
  node: { path: string; type: "file" | "directory" }
  expanded?: boolean
}

/** Keeps its room empty until the first icon of the page has loaded the tables. */
export function FileIcon(props: FileIconProps) {
  const [own, rest] = splitProps(props, ["node", "expanded"])
  loadTables()
  const icon = createMemo(() => {
    const dark = tables()?.chooseIconName(own.node.path, own.node.type, own.expanded)
    return { dark, light: dark && tables()?.onLight(dark) }
  })
  return <Picture data-component="file-icon" light={icon().light} dark={icon().dark} {...rest} />
}

/** Icon and name on a file's tab. The icon has its colours while the tab is active or hovered. */
export const FileVisual = (props: { path: string; active?: boolean; temporary?: boolean }) => (
  <span data-component="file-visual" data-temporary={flag(props.temporary)}>
    <FileIcon node={{ path: props.path, type: "file" }} mono={!props.active} />
    <span data-slot="file-visual-name">{getFilename(props.path)}</span>
  </span>
)

const [tables, setTables] = createSignal<typeof Choose>()
let loading: Promise<unknown> | undefined

function loadTables() {
  loading ??= import("./choose.ts").then(setTables, (error) => {
    console.warn("Could not load the file icons", error)
    loading = undefined
  })
}
