import { createMemo } from "solid-js"
import { pathKey } from "#renderer/kit/path-key.ts"
import { HoverCard } from "#renderer/kit/popup/hover-card.tsx"
import type { createAim } from "#renderer/layout/classic/hover-intent.ts"
import { ProjectIcon } from "#renderer/layout/classic/sidebar/project/icon.tsx"
import {
  type ProjectPreviewContext,
  ProjectPreviewPanel,
  type ProjectPreviewProps
} from "#renderer/layout/classic/sidebar/project/preview.tsx"
import { displayName } from "#renderer/state/project/avatar.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"

interface ProjectTileContext extends ProjectPreviewContext {
  /** Whether the panel is open. Only then is there a preview; otherwise the panel itself opens as a flyout. */
  sidebarOpened: () => boolean
  previewOpen: (directory: string) => boolean
  aim: Pick<ReturnType<typeof createAim>, "enter" | "leave">
}

/** A project's tile on the rail. Must be inside a `SortableList` whose keys are the projects' roots. */
export function ProjectTile(props: ProjectPreviewProps & { ctx: ProjectTileContext }) {
  const sync = useServerSync()
  const root = () => props.project.worktree

  const working = createMemo(() => {
    const { activity, data } = sync().session
    const keys = new Set([root(), ...(props.project.sandboxes ?? [])].map(pathKey))
    return [...activity.active()].some(([id, directory]) => keys.has(pathKey(directory)) && data.session_working(id))
  })

  /** The panel already shows the current project's sessions, and the preview would cover them. */
  const hasPreview = () => !props.mobile && props.ctx.sidebarOpened() && !props.selected()

  return (
    <HoverCard
      placement="right-start"
      openDelay={400}
      closeDelay={150}
      open={hasPreview() && props.ctx.previewOpen(root())}
      onOpenChange={(open) => props.ctx.onHoverOpenChanged(root(), open)}
      trigger={
        <button
          type="button"
          data-component="project-button"
          aria-label={displayName(props.project)}
          aria-current={props.selected() ? "true" : undefined}
          onPointerEnter={(event) => props.ctx.aim.enter(root(), event)}
          onPointerLeave={() => props.ctx.aim.leave(root())}
          onClick={() => void props.ctx.navigateToProject(root())}
        >
          <ProjectIcon project={props.project} notify working={working()} />
        </button>
      }
    >
      <ProjectPreviewPanel {...props} />
    </HoverCard>
  )
}
