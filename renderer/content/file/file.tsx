// Shows a file or a diff: pictures and sounds as such, anything else as code.

import { lazy } from "solid-js"
import type { FileProps } from "#renderer/content/file/props.ts"

/** Loaded on demand: with its highlighter, the viewer is far too large for the first screen. */
const Viewer = lazy(() => import("#renderer/content/file/viewer.tsx"))

export const File = <Metadata,>(props: FileProps<Metadata>) => <Viewer {...props} />
