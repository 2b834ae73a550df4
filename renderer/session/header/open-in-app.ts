// Opens a project's folder in the file manager or another program, and remembers the choice.

import { type Accessor, createSignal } from "solid-js"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { writeClipboard } from "#renderer/kit/clipboard.ts"
import type { AppIconName } from "#renderer/kit/icon/app-icon.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { detectOS, type OperatingSystem } from "#renderer/platform/os.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { fileManagerApp } from "#renderer/state/panel/file-manager.ts"
import { pathFromServer } from "#renderer/sync/server/path.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

interface OpenOption {
  id: AppIconName
  label: string
  icon: AppIconName
  /** The system's name for the program. Undefined for the file manager. */
  openWith?: string
}

/**
 * A system without an entry doesn't get the program: `textmate` has only `macos`, so it is never
 * looked up on Windows. The `id` doubles as the icon name and as the stored choice, so renaming
 * one loses users' choices.
 */
const APPS: readonly ({ id: AppIconName; label: string } & Partial<Record<OperatingSystem, string>>)[] = [
  { id: "vscode", label: "VS Code", macos: "Visual Studio Code", windows: "code", linux: "code" },
  { id: "cursor", label: "Cursor", macos: "Cursor", windows: "cursor", linux: "cursor" },
  { id: "zed", label: "Zed", macos: "Zed", windows: "zed", linux: "zed" },
  { id: "sublime-text", label: "Sublime Text", macos: "Sublime Text", windows: "subl", linux: "subl" },
  { id: "textmate", label: "TextMate", macos: "TextMate" },
  { id: "antigravity", label: "Antigravity", macos: "Antigravity" },
  { id: "xcode", label: "Xcode", macos: "Xcode" },
  { id: "android-studio", label: "Android Studio", macos: "Android Studio" },
  { id: "terminal", label: "Terminal", macos: "Terminal" },
  { id: "iterm2", label: "iTerm2", macos: "iTerm" },
  { id: "ghostty", label: "Ghostty", macos: "Ghostty" },
  { id: "warp", label: "Warp", macos: "Warp" }
]

/**
 * Picks the column of the given system and drops programs without a name there. For `windows` four
 * remain, among them `sublime-text` with `openWith: "subl"`. An unknown system is treated as
 * Linux.
 */
const openAppsForOS = (os: OperatingSystem = "linux") =>
  APPS.flatMap(({ id, label, [os]: openWith }) => (openWith ? [{ id, label, icon: id, openWith }] : []))

/**
 * Combines the file manager with the installed programs and guards the opening of the folder. It
 * reads `directory` anew for each action, so one instance follows a change of project.
 */
export function useOpenInApp(directory: Accessor<string>) {
  const platform = usePlatform()
  const sdk = useServerSDK()
  const report = useRequestFailure()
  const { t } = useLanguage()
  /** Undefined if the folder is on another computer. */
  const localPath = () => pathFromServer(sdk().server, directory())
  // The default `finder` is the id of the file manager on every system, not just on macOS.
  const [choice, updateChoice] = persisted(Persist.shared(Persist.global("open.app")), { app: "finder" })
  const [installedApps, setInstalledApps] = createSignal<readonly OpenOption[]>([])
  const [opening, setOpening] = createSignal(false)
  const [menu, setMenu] = createSignal(false)
  const os = platform.os ?? detectOS()

  // Sets `id` after the spread so that it matches that default. The label is translated on each
  // call and follows the language.
  const fileManager = (): OpenOption => ({ ...fileManagerApp(os), id: "finder", label: t(fileManagerApp(os).label) })
  const options = () => [fileManager(), ...installedApps()]
  const findApp = (id: string) => options().find((option) => option.id === id)
  const canOpen = () => platform.platform === "desktop" && platform.openPath !== undefined && localPath() !== undefined

  async function findInstalled() {
    const apps = openAppsForOS(os)
    // Without `checkAppExists` the result is undefined, which counts as not installed. The `catch`
    // keeps one failed lookup from rejecting the whole `Promise.all` below.
    const isInstalled = (name: string) => platform.checkAppExists?.(name).catch(logFailure(`look for ${name}`))
    const found = await Promise.all(apps.map(async ({ openWith }) => isInstalled(openWith)))
    // `Promise.all` keeps the order of its input, so `found[index]` belongs to `apps[index]`.
    setInstalledApps(apps.filter((_, index) => found[index]))
  }
  // Not awaited: until it finishes, a stored `vscode` isn't found and `current` returns the file
  // manager.
  void findInstalled()

  async function openDir(id: string) {
    const path = localPath()
    // `opening` is checked and set without an `await` in between, so a double click can't pass
    // twice.
    if (opening() || !canOpen() || !path) return
    setOpening(true)
    // An id that isn't found gives an undefined `openWith`, which means the file manager. The
    // rejection is caught here so that the reset below is still reached.
    await platform.openPath?.(path, findApp(id)?.openWith).catch(report)
    setOpening(false)
  }

  // Copies the server's own path, not the local one, so it also works for a folder on another
  // computer.
  async function copyPath() {
    const path = directory()
    if (!path) return
    const isCopied = await writeClipboard(path)
    if (isCopied)
      showToast({ variant: "success", icon: "circle-check", title: t("ui.textField.copied"), description: path })
    else showToast({ variant: "error", title: t("common.requestFailed") })
  }

  return {
    canOpen,
    opening,
    options,
    /** Falls back to the file manager if the chosen program isn't installed. The stored choice is kept. */
    current: () => findApp(choice.app) ?? fileManager(),
    menu,
    setMenu,
    openDir,
    // Ignores an id that isn't currently offered, so the storage keeps its last usable choice.
    selectApp: (id: string) => void (findApp(id) && updateChoice((draft) => (draft.app = id))),
    copyPath
  }
}
