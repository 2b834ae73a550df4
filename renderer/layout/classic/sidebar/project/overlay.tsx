import { Show } from "solid-js"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import { ProjectIcon } from "./icon.tsx"

/** The tile under the pointer while its project is dragged. */
export const ProjectDragOverlay = (props: {
  projects: () => readonly LocalProject[]
  /** A root directory. */
  activeProject: () => string | undefined
}) => (
  <Show when={props.projects().find(({ worktree }) => worktree === props.activeProject())}>
    {(project) => <ProjectIcon project={project()} />}
  </Show>
)
