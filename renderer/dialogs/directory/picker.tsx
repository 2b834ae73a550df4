// Opens the right picker for a server's directories: the system's dialog, or ours.

import type { Component } from "solid-js"
import type { DirectoryPickerInput } from "#renderer/dialogs/directory/dialog/directory-controller.ts"
import { nativePickerPath, pickerParent } from "#renderer/dialogs/directory/path.ts"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { type Platform, usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

/** A loopback address doesn't prove that a server is local: it may be a tunnel to another computer or a container. */
const directoryPickerKind = (platform: Platform["platform"], server: ServerConnection) =>
  platform === "desktop" && ServerConnection.builtin(server) ? "native" : "server"

/** `load` imports the dialog that browses the server's file system, as the first screen doesn't need it. */
export function useDirectoryPicker(load = loadDialog) {
  const platform = usePlatform()
  const dialog = useDialog()
  const servers = useServer()
  const { general } = useSettings()
  const { t } = useLanguage()
  const requests = createFreshness()

  /** The next project mostly lies beside the last one. */
  function besideLastProject(server: ServerConnection) {
    const projects = servers.projects.forServer(ServerConnection.key(server))
    const folders = [projects.last(), ...projects.list().map(({ worktree }) => worktree)]
    const folder = folders.find((path) => path && !isManagedFolder(path))
    return folder && nativePickerPath(pickerParent(folder))
  }

  async function open(input: DirectoryPickerInput) {
    const { server, mode, onSelect, ...options } = input
    const start = input.start ?? (mode === "file" ? undefined : besideLastProject(server))
    // The system's dialog picks only folders.
    const isNative = mode !== "file" && directoryPickerKind(platform.platform, server) === "native"
    if (isNative && platform.openDirectoryPickerDialog)
      return onSelect(await platform.openDirectoryPickerDialog({ ...options, defaultPath: start }))

    let isAnswered = false
    const answerOnce: typeof onSelect = (result) => {
      if (isAnswered) return
      isAnswered = true
      onSelect(result)
    }
    await dialog.load(
      load(general.newLayoutDesigns() || mode === "file"),
      (Picker) => <Picker {...input} start={start} onSelect={answerOnce} />,
      { isWanted: requests.supersede(), onClose: () => answerOnce(null) }
    )
  }

  return (input: DirectoryPickerInput) =>
    open(input).catch((error) => {
      console.error("Could not open the directory picker", error)
      showToast({ variant: "error", title: t("common.requestFailed") })
    })
}

/** The classic dialog lists only folders. */
const loadDialog = async (withTree: boolean): Promise<Component<DirectoryPickerInput>> =>
  withTree
    ? (await import("#renderer/dialogs/directory/dialog/directory-dialog.tsx")).DialogBrowseDirectories
    : (await import("#renderer/dialogs/directory/classic-directory-dialog.tsx")).DialogSelectDirectory
