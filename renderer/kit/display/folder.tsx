import { getDirectory } from "#renderer/kit/path.ts"
import "./folder.css"

/** The folder that stands before a file's name. Where room is short it gives way first. */
export const Folder = (props: { path: string }) => (
  <bdi data-component="folder" dir="ltr">
    {getDirectory(props.path)}
  </bdi>
)
