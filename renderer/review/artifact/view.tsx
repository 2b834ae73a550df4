import { lazy, Show } from "solid-js"
import { artifactKind } from "./kind.ts"
import type { ArtifactViewProps } from "./pane/controller.ts"

const ArtifactPane = lazy(() => import("./pane/pane.tsx"))

/** Fills its parent with the best view of a file. The children are its source, and stand in where there is no preview. */
export const ArtifactView = (props: ArtifactViewProps) => (
  <Show when={artifactKind(props.path) && props.content} fallback={props.children}>
    <ArtifactPane {...props} />
  </Show>
)
