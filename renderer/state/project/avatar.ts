import type { Project } from "#common/project.ts"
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

/** For an `Avatar`. */
export const getAvatarColors = (color?: string) => ({
  background: `var(--v2-avatar-bg-${getProjectAvatarVariant(color)})`
})

/** The user's own picture, else the one found in the project, unless she has chosen a colour in its place. */
export const getProjectAvatarSource = (icon: Project["icon"]) => icon?.override || (icon?.color ? undefined : icon?.url)

export const displayName = (project: { name?: string | undefined; worktree: string }) =>
  project.name || getFilename(project.worktree) || project.worktree

/** Also for a folder that the app has made, whose own name would tell the user nothing. */
export const placeName = (project: Parameters<typeof displayName>[0], t: Translator["t"]) =>
  isManagedFolder(project.worktree) ? t("quorvel.sessions.noProject") : displayName(project)
