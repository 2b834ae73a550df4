import { lazy, Show } from "solid-js"
import { artifactKind } from "#renderer/review/artifact/kind.ts"
import type { ArtifactViewProps } from "#renderer/review/artifact/pane/artifact-pane-controller.ts"

const ArtifactPane = lazy(() => import("#renderer/review/artifact/pane/pane.tsx"))

/** Fills its parent with the best view of a file. The children are its source, and stand in where there is no preview. */
export const ArtifactView = (props: ArtifactViewProps) => (
  <Show when={artifactKind(props.path) && props.content} fallback={props.children}>
    <ArtifactPane {...props} />
  </Show>
)
