import { Show } from "solid-js"
import { ProjectIcon } from "#renderer/layout/classic/sidebar/project/icon.tsx"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"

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
