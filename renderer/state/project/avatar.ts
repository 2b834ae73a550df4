import type { Project } from "#common/project.ts"
import { getFilename } from "#renderer/kit/path.ts"

const VARIANTS = ["orange", "yellow", "cyan", "green", "red", "pink", "blue", "purple", "gray"] as const
const FORMER_COLORS = new Map([
  ["mint", "cyan"],
  ["lime", "green"]
])

export type ProjectAvatarVariant = (typeof VARIANTS)[number]

export const getProjectAvatarVariant = (color = ""): ProjectAvatarVariant =>
  VARIANTS.find((variant) => variant === (FORMER_COLORS.get(color) ?? color)) ?? "gray"

/** The user's own picture, else the one found in the project, unless she has chosen a colour in its place. */
export const getProjectAvatarSource = (icon: Project["icon"]) => icon?.override || (icon?.color ? undefined : icon?.url)

export const displayName = (project: { name?: string | undefined; worktree: string }) =>
  project.name || getFilename(project.worktree) || project.worktree
