// The commands of a session, for the palette, keyboard shortcuts and slash commands.

import { textOfFile } from "#renderer/content/artifact/artifact-content.ts"
import { useMcpCommand } from "#renderer/dialogs/mcp/command.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { type CommandOption, useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { showFailure } from "#renderer/prompt/send/failure.ts"
import { selectionFromLines } from "#renderer/prompt/state/parts.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { useForkDialog } from "#renderer/session/actions/fork.tsx"
import type { SessionPageActions } from "#renderer/session/actions/session-actions.ts"
import { useFileSearchCommand } from "#renderer/session/file-search.ts"
import { anchorLines } from "#renderer/state/file/anchor.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { useLocal } from "#renderer/state/model/local.ts"
import type { createSessionTabs } from "#renderer/state/panel/session-tabs.ts"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { displayName } from "#renderer/state/project/avatar.ts"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useSessionArchive } from "#renderer/state/session/archive.ts"
import { useSessionSharing } from "#renderer/state/session/share.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/** The functions of the side panel that the file commands use. */
export interface CommandPanel extends Pick<ReturnType<typeof createSessionTabs>, "activeFileTab" | "closableTab"> {
  /** Opens the file search. */
  openFile: () => void
}

/**
 * Call it while a component is being set up, since the hooks inside need its context. `panel` is
 * looked at once: without it the file commands are not registered, and adding one later changes
 * nothing.
 */
export function useSessionCommands({ actions, panel }: { actions: SessionPageActions; panel?: CommandPanel }) {
  const command = useCommand()
  const { t } = useLanguage()
  const sessionCmds = useTurnCommands(actions)
  const shareCmds = useShareCommands()
  const withCategory = (category: string, options: CommandOption[]) =>
    options.map((option) => ({ ...option, category }))

  // The list is passed as a function, so titles and disabled states are worked out from the
  // current state whenever it is called. The session and share commands are marked
  // `consequential`, the file commands are not.
  command.register("session", () =>
    withCategory(t("command.category.session"), [...sessionCmds(), ...shareCmds()]).map((option) => ({
      ...option,
      consequential: true
    }))
  )
  useMcpCommand()
  if (!panel) return
  const fileCmds = useFileCommands(panel)
  command.register("session-files", () => withCategory(t("command.category.file"), fileCmds()))
}

/**
 * The hooks run once here, and the returned function builds a new list on each call. Undo and redo
 * go straight to `actions`; the other session commands act on the ID from the route.
 */
function useTurnCommands(actions: SessionPageActions) {
  const { params } = useSessionLayout()
  const sdk = useSDK()
  const local = useLocal()
  const permission = usePermission()
  const { archive } = useSessionArchive()
  const fork = useForkDialog()
  const server = useServerSDK()
  const { t } = useLanguage()

  /** The sessions being compacted. The server responds only at the end, and a double click must not start it twice. */
  const compactingSessions = new Set<string>()

  // Reports its own failures by toast, so callers needn't catch them. The guard is per session:
  // one conversation can be compacted while another still is.
  async function compact(sessionID: string) {
    if (compactingSessions.has(sessionID)) return
    const model = local.model.current()
    // This check comes before the ID is added. The other way round, a missing model would leave
    // the session locked, as the `finally` below would not run.
    if (!model) return showToast({ title: t("toast.model.none.title"), description: t("toast.model.none.description") })
    // Added before the first `await`, so a second call in the same moment already finds it.
    compactingSessions.add(sessionID)
    try {
      await sdk().api.session.compact({ sessionID, model: { providerID: model.provider.id, modelID: model.id } })
    } catch (error) {
      // 502: the provider has refused. The conversation already shows that error.
      if (serverErrorStatus(error) === 502) return
      showFailure(t("common.requestFailed"), error, t)
    } finally {
      // Runs after the early return for 502 as well, so the user can try again after any outcome.
      compactingSessions.delete(sessionID)
    }
  }

  // Chooses between session and folder by the same test as `toggleAutoAccept`. If the two
  // differed, the title and the toast would describe a setting other than the one switched.
  const isAutoAccepting = () =>
    params.id
      ? permission.isAutoAccepting(params.id, sdk().directory)
      : permission.isAutoAcceptingDirectory(sdk().directory)

  /** Without a session yet, this switches auto-accept for all conversations of the folder. */
  function toggleAutoAccept() {
    const { directory } = sdk()
    if (params.id) permission.toggleAutoAccept(params.id, directory)
    else permission.toggleAutoAcceptDirectory(directory)
    // Read after the switch, so the toast names the new state: if it was off, the key is now
    // `toast.permissions.autoaccept.on`.
    const key = `toast.permissions.autoaccept.${isAutoAccepting() ? "on" : "off"}` as const
    // A folder created by the app belongs to a single conversation.
    const isForOne = params.id || isManagedFolder(directory)
    // The folder's name is mentioned only when the switch reaches several conversations, that is,
    // without a session and in a folder that the app didn't create.
    showToast({
      title: t(`${key}.title`),
      description: isForOne
        ? t(`${key}.description`)
        : t(`${key}.folder`, { folder: displayName({ worktree: directory }) })
    })
  }

  // One name yields the ID and both text keys: `undo` gives `session.undo`, `command.session.undo`
  // and `command.session.undo.description`. A new name therefore needs both texts.
  const commandTexts = (name: "undo" | "redo" | "compact" | "fork" | "archive") => ({
    id: `session.${name}`,
    title: t(`command.session.${name}`),
    description: t(`command.session.${name}.description`)
  })

  return (): CommandOption[] => {
    // The handlers keep the ID from when the list was built, so a command acts on the session it
    // was offered for, even if the route changes before it is chosen.
    const { id } = params
    const isEmpty = !actions.hasTurns()
    return [
      { ...commandTexts("undo"), slash: "undo", disabled: !actions.canUndo(), onSelect: actions.undo },
      { ...commandTexts("redo"), slash: "redo", disabled: !actions.canRedo(), onSelect: actions.redo },
      { ...commandTexts("compact"), slash: "compact", disabled: isEmpty, onSelect: () => id && compact(id) },
      { ...commandTexts("fork"), slash: "fork", disabled: isEmpty, onSelect: () => id && fork(id) },
      {
        ...commandTexts("archive"),
        disabled: !id || server().protocolKind() !== "v1",
        // Offered for protocol `v1` only, and without a slash command, unlike the four above.
        onSelect: () => id && archive(id)
      },
      {
        id: "permissions.autoaccept",
        title: t(
          isAutoAccepting() ? "command.permissions.autoaccept.disable" : "command.permissions.autoaccept.enable"
        ),
        keybind: "mod+shift+a",
        onSelect: toggleAutoAccept
      }
    ]
  }
}

/**
 * Where sharing isn't offered, neither command is listed. Otherwise both are, and unsharing is
 * disabled until a link exists.
 */
function useShareCommands() {
  const { params } = useSessionLayout()
  const sharing = useSessionSharing()
  const { t } = useLanguage()
  return (): CommandOption[] => {
    const { id } = params
    if (!sharing.isOffered(id)) return []
    // For a shared session the first command keeps its ID and handler but is titled as copying the
    // link. `sharing.share` is thus also called for sessions that already have one.
    const isShared = Boolean(id && sharing.linkOf(id))
    return [
      {
        id: "session.share",
        title: t(isShared ? "session.share.copy.copyLink" : "command.session.share"),
        description: t(isShared ? "toast.session.share.success.description" : "command.session.share.description"),
        slash: "share",
        disabled: !id,
        onSelect: () => id && sharing.share(id)
      },
      {
        id: "session.unshare",
        title: t("command.session.unshare"),
        description: t("command.session.unshare.description"),
        slash: "unshare",
        disabled: !isShared,
        onSelect: () => id && sharing.unshare(id)
      }
    ]
  }
}

function useFileCommands(panel: CommandPanel) {
  const { tabs } = useSessionLayout()
  const file = useFile()
  const prompt = usePrompt()
  const { t } = useLanguage()
  const search = useFileSearchCommand(panel.openFile)
  const workbench = useShellSidebar()

  // Adds the selected lines of the tab's file to the prompt as context. A tab that stands for no
  // file is ignored, and a file without a selection only brings up a toast.
  function addSelection(tab: string) {
    const path = file.pathFromTab(tab)
    if (!path) return
    const lines = file.selectedLines(path)
    if (lines) {
      const content = file.get(path)?.content
      // The anchor is computed from the file's text, so it is missing while the content isn't
      // loaded, and the selection is added without it. Splitting at `\r?\n` keeps a carriage
      // return out of the lines: `a\r\nb` gives `a` and `b`.
      const anchor = content && anchorLines(textOfFile(content).split(/\r?\n/), lines)
      return prompt.context.add({ type: "file", path, selection: selectionFromLines(lines), anchor })
    }
    const key = "toast.context.noLineSelection"
    showToast({ title: t(`${key}.title`), description: t(`${key}.description`) })
  }

  return (): CommandOption[] => {
    // The two tabs can differ: the first supplies the selection, the second is what closing
    // applies to. Both are fixed when the list is built.
    const shownTab = panel.activeFileTab()
    const closableTab = panel.closableTab()
    // Listed only while a tab can be closed, so otherwise `mod+w` isn't claimed here. When chosen,
    // the sidebar gets the first chance to close its focused tab, and `closableTab` is closed only
    // if that reports nothing done.
    const close = { id: "tab.close", title: t("command.tab.close"), keybind: "mod+w" }
    return [
      search(),
      {
        id: "context.addSelection",
        title: t("command.context.addSelection"),
        keybind: "mod+shift+l",
        disabled: !shownTab,
        onSelect: () => shownTab && addSelection(shownTab)
      },
      ...(closableTab ? [{ ...close, onSelect: () => workbench?.closeFocusedTab() || tabs().close(closableTab) }] : [])
    ]
  }
}
