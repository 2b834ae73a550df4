import { getDirectory } from "#renderer/kit/path.ts"
import "./folder.css"

/** The folder that is shown before a file's name. It shrinks first when space is short. */
export const Folder = (props: { path: string }) => (
  <bdi data-component="folder" dir="ltr">
    {getDirectory(props.path)}
  </bdi>
)
