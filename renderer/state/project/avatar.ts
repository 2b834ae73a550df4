import type { Project } from "#common/records/project.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"

const VARIANTS = ["orange", "yellow", "cyan", "green", "red", "pink", "blue", "purple", "gray"] as const
const FORMER_COLORS = new Map([
  ["mint", "cyan"],
  ["lime", "green"]
])

type ProjectAvatarVariant = (typeof VARIANTS)[number]

export const getProjectAvatarVariant = (color = ""): ProjectAvatarVariant =>
  VARIANTS.find((variant) => variant === (FORMER_COLORS.get(color) ?? color)) ?? "gray"

/** The colours for an `Avatar`. */
export const getAvatarColors = (color?: string) => ({
  background: `var(--v2-avatar-bg-${getProjectAvatarVariant(color)})`
})

/** Returns the user's own picture, or the project's icon unless the user has chosen a colour instead. */
export const getProjectAvatarSource = (icon: Project["icon"]) => icon?.override || (icon?.color ? undefined : icon?.url)

export const displayName = (project: { name?: string | undefined; worktree: string }) =>
  project.name || getFilename(project.worktree) || project.worktree

/** The name of a project, or "no project" for a folder created by the app, whose name is a random id. */
export const placeName = (project: Parameters<typeof displayName>[0], t: Translator["t"]) =>
  isManagedFolder(project.worktree) ? t("quorvel.sessions.noProject") : displayName(project)
