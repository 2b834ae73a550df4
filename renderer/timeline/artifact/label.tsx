import { Folder } from "#renderer/kit/display/folder.tsx"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { useData } from "#renderer/state/directory/data.ts"
import { Subtitle } from "#renderer/timeline/tool/basic.tsx"
import { projectPath } from "#renderer/timeline/tool/info.ts"
import "./label.css"

/** The icon, folder and name of a file, for the header of a card. If space is short, the folder is truncated first. */
export function FileLabel(props: { path: string; onOpen?: (() => void) | undefined }) {
  const data = useData()
  return (
    <span data-component="file-label">
      <FileIcon node={{ path: props.path, type: "file" }} size="small" />
      <Folder path={projectPath(props.path, data.directory)} />
      <Subtitle text={getFilename(props.path)} onClick={props.onOpen} />
    </span>
  )
}
