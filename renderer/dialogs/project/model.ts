// The form for a project's name, icon and start-up command.

import { onCleanup } from "solid-js"
import type { ProjectUpdate } from "#common/records/project.ts"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { createState } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { displayName } from "#renderer/state/project/avatar.ts"
import { updateProject } from "#renderer/state/project/update.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"

export type EditProjectModel = ReturnType<typeof createEditProjectModel>

export interface EditedProject {
  server: ServerConnection
  project: LocalProject
}

export const PROJECT_COLORS = ["pink", "blue", "orange", "purple", "cyan", "lime"] as const

/**
 * Copies the project's values into a form of its own, so edits touch nothing else until `submit`
 * sends them.
 */
export function createEditProjectModel({ server, project }: EditedProject) {
  const bundle = useServerBundle({ server: () => server })
  const dialog = useDialog()
  const { t } = useLanguage()
  const { id, worktree, icon } = project
  // False without an id and for "global", which folders outside a repository share.
  const hasWorkspaces = Boolean(id) && id !== "global"
  // The name derived from the path alone, which `submit` compares with to detect a name that adds
  // nothing.
  const folderName = displayName({ worktree })
  const [form, update] = createState({
    name: displayName(project),
    color: icon?.color ?? "",
    iconOverride: icon?.override ?? "",
    startup: project.commands?.start ?? "",
    saving: false,
    error: ""
  })
  // Each change clears the old error first; an error contained in the change itself is applied
  // last and stays.
  const set = (change: Partial<typeof form>) => update((draft) => Object.assign(draft, { error: "" }, change))
  // Pictures are drawn one after another, so the one chosen last wins even if an earlier one takes
  // longer. `drawIcon` catches its own errors, so the chain never rejects.
  let pendingIcon = Promise.resolve()
  // Tells `submit` whether the form still exists when a slow save ends.
  let isOpen = true
  onCleanup(() => (isOpen = false))

  async function drawIcon(file: File) {
    try {
      set({ iconOverride: await drawProjectIcon(file) })
    } catch (error) {
      console.warn("Could not read the picture", error)
      set({ error: t("dialog.project.edit.icon.unreadable") })
    }
  }

  function chooseIcon(file: File | undefined) {
    if (file?.type.startsWith("image/")) pendingIcon = pendingIcon.then(() => drawIcon(file))
  }

  /** The color can be cleared only if the project's own picture is shown instead. */
  const chooseColor = (color: string) => set({ color: form.color === color && icon?.url ? "" : color })

  // Waits for a picture that is still being drawn, then saves. Further calls are ignored while
  // `saving` is set.
  async function submit() {
    if (form.saving) return
    // Also clears an older error, so that the check after the wait doesn't stop at a failure from
    // before.
    set({ saving: true })
    try {
      await pendingIcon
      // Set if the file that was still being read isn't an image.
      if (form.error) return update((draft) => (draft.saving = false))
      // A name equal to the folder's is sent as empty: for the folder "thesis", " thesis " becomes
      // "".
      const name = form.name.trim()
      // Empty texts are sent too, as missing fields would keep their old values.
      await save({
        name: name === folderName ? "" : name,
        icon: { color: form.color, override: form.iconOverride },
        commands: { start: form.startup.trim() }
      })
      // If the user has already closed the form, closing again could hit another dialog.
      if (isOpen) dialog.close()
    } catch (error) {
      console.warn("Could not save the project", error)
      // The form keeps its values and can be submitted again.
      set({ saving: false, error: formatServerError(error, t) })
    }
  }

  async function save(change: ProjectUpdate) {
    // Turns a falsy result into an error, so that `submit` shows it instead of closing the dialog.
    if (!(await updateProject(bundle(), project, change))) throw new Error(t("dialog.project.edit.unsupported"))
    if (hasWorkspaces) bundle().sync.project.icon(worktree, change.icon?.override)
  }

  return {
    form,
    set,
    folderName,
    hasWorkspaces,
    chooseIcon,
    chooseColor,
    submit,
    close: dialog.close
  }
}

const ICON_SIZE = 128

/** Returns the middle square of a picture as a small data URL, as every project list and event contains the icon. */
async function drawProjectIcon(file: Blob) {
  // Uses an element, since `createImageBitmap` refuses SVG.
  const image = Object.assign(new Image(), { src: URL.createObjectURL(file) })
  // Releases the URL whether decoding succeeds or fails; otherwise the page would hold on to the
  // file.
  await image.decode().finally(() => URL.revokeObjectURL(image.src))

  const canvas = Object.assign(document.createElement("canvas"), { width: ICON_SIZE, height: ICON_SIZE })
  const context = canvas.getContext("2d")
  if (!context) throw new Error("The page has no canvas to draw on")
  // Scales the shorter side to 128 and centers the rest. A picture of 400 × 200 gets the scale
  // 0.64 and becomes 256 × 128; drawn at x = -64, it loses 64 pixels on each side.
  const scale = ICON_SIZE / Math.min(image.width, image.height)
  const width = image.width * scale
  const height = image.height * scale
  context.imageSmoothingQuality = "high"
  context.drawImage(image, (ICON_SIZE - width) / 2, (ICON_SIZE - height) / 2, width, height)
  // A browser that can't encode WebP returns a PNG here instead.
  return canvas.toDataURL("image/webp", 0.9)
}
