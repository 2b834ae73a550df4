import { Folder } from "#renderer/kit/display/folder.tsx"
import { FileIcon } from "#renderer/kit/icon/file/file-icon.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { useData } from "#renderer/state/directory/data.ts"
import { Subtitle } from "#renderer/timeline/tool/basic.tsx"
import { projectPath } from "#renderer/timeline/tool/info.ts"
import "./label.css"

/** A file in the head of a frame. Where room is short its folder gives way first. */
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
