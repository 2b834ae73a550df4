// The commands of the classic layout. It has no tabs, so they step through sessions and projects.

import { useNavigate } from "@solidjs/router"
import { adjacentItem } from "#renderer/kit/list/adjacent.ts"
import { useTheme } from "#renderer/kit/theme/theme-context.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { DESKTOP_WIDTH } from "#renderer/kit/window-width.ts"
import type { ClassicLayout } from "#renderer/layout/classic/classic-layout-controller.ts"
import { useConversationNavigation } from "#renderer/layout/classic/navigation/conversation-navigation.ts"
import { type CommandOption, useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { useSidebarDocked } from "#renderer/state/layout/docked-sidebar.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { sessionStateKey } from "#renderer/state/route/session.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Stands for six ids: previous and next for sessions and for projects, and the unseen pair, which
 * exists for sessions only. The ids double as translation keys in stepCommand.
 */
type Step = `${"session" | "project"}.${"previous" | "next"}` | `session.${"previous" | "next"}.unseen`

/**
 * The order here is the order in which the command steps through the schemes.
 */
const SCHEMES = ["system", "light", "dark"] as const

/**
 * Has to be called during the setup of a component, as it uses contexts. The three groups are
 * registered as functions, so titles, categories and disabled flags are computed when a group is
 * evaluated and can follow the language and the current project.
 */
export function registerClassicCommands(classic: ClassicLayout) {
  const command = useCommand()
  const navigate = useNavigate()
  const sdk = useServerSDK()
  const { t } = useLanguage()
  const { sidebar, mobileSidebar, view } = useLayout()
  const isDocked = useSidebarDocked()
  const workbench = useShellSidebar()
  const { route, projects, sessions, workspaces } = classic
  const cycles = createCycles()
  const conversations = useConversationNavigation()

  const withCategory = (category: string, options: readonly CommandOption[]) =>
    options.map((option) => ({ ...option, category }))

  function startSession() {
    // The directory of the route comes first, so a new session stays in the workspace the user is
    // in. The project's root is used only if the route has none.
    const directory = route.directory() ?? projects.current()?.worktree
    workbench?.reveal()
    // Without any directory there is nowhere to start a session, so the user is taken to the start
    // page. The workbench is optional, and navigation happens without it too.
    if (!directory) {
      workbench?.showConversation()
      return navigate("/")
    }
    // A small window would show the panel in place of the message box.
    if (innerWidth < DESKTOP_WIDTH) view(() => sessionStateKey(sdk().scope, directory)).reviewPanel.close()
    conversations.openNew(directory)
    // Focused here, as the page may already be shown, and then doesn't focus its editor itself.
    queueMicrotask(() => focusEditor(activeEditor()))
  }

  // Decides on each call, since a change of the window can dock or undock the sidebar between two
  // uses.
  const toggleSidebar = () => (isDocked() ? sidebar : mobileSidebar).toggle()

  function toggleWorkspaces() {
    const project = route.project()
    // The setting is kept per project under its root directory. sidebar.workspaces returns an
    // accessor, hence the second call before the value is inverted.
    if (project) sidebar.setWorkspaces(project.worktree, !sidebar.workspaces(project.worktree)())
  }

  const stepCommand = (id: Step, keybind: string, go: () => void): CommandOption => ({
    id,
    title: t(`command.${id}`),
    keybind,
    onSelect: go
  })

  // The sign gives the direction: -1 for previous and 1 for next. The unseen commands pass the
  // same signs to a separate method.
  command.register("classic-session", () =>
    withCategory(t("command.category.session"), [
      { id: "tab.new", title: t("command.session.new"), keybind: "mod+t,mod+n", onSelect: startSession },
      stepCommand("session.previous", "alt+arrowup", () => sessions.navigateSessionByOffset(-1)),
      stepCommand("session.next", "alt+arrowdown", () => sessions.navigateSessionByOffset(1)),
      stepCommand("session.previous.unseen", "shift+alt+arrowup", () => sessions.navigateSessionByUnseen(-1)),
      stepCommand("session.next.unseen", "shift+alt+arrowdown", () => sessions.navigateSessionByUnseen(1))
    ])
  )
  // The project is read once per evaluation, so both disabled flags describe the same one. In a
  // Git project with workspaces turned off, creating a workspace is disabled while the toggle is
  // available, which is how they get turned on. Without a project, both are disabled.
  command.register("classic-project", () => {
    const project = route.project()
    const isGit = project?.vcs === "git"
    return withCategory(t("command.category.project"), [
      { id: "project.open", title: t("command.project.open"), keybind: "mod+o", onSelect: projects.chooseProject },
      stepCommand("project.previous", "mod+alt+arrowup", () => projects.navigateProjectByOffset(-1)),
      stepCommand("project.next", "mod+alt+arrowdown", () => projects.navigateProjectByOffset(1)),
      {
        id: "workspace.new",
        title: t("workspace.new"),
        disabled: !project || !workspaces.enabled(project),
        // Checks the project again, as the disabled flag doesn't narrow its type.
        onSelect: () => project && classic.changes.createWorkspace(project)
      },
      { id: "workspace.toggle", title: t("command.workspace.toggle"), disabled: !isGit, onSelect: toggleWorkspaces }
    ])
  })
  command.register("classic-view", () =>
    withCategory(t("command.category.view"), [
      { id: "sidebar.toggle", title: t("command.sidebar.toggle"), keybind: "mod+b", onSelect: toggleSidebar },
      { id: "theme.cycle", title: t("command.theme.cycle"), onSelect: () => cycles.cycleTheme() },
      { id: "theme.scheme.cycle", title: t("command.theme.scheme.cycle"), onSelect: () => cycles.cycleColorScheme() },
      { id: "language.cycle", title: t("command.language.cycle"), onSelect: () => cycles.cycleLanguage() }
    ])
  )
}

/**
 * Each function takes the current value from its context, picks a neighbour in the list and
 * applies it. No position is kept here, so a change made elsewhere, such as in the settings, is
 * respected by the next step.
 */
function createCycles() {
  const theme = useTheme()
  const language = useLanguage()
  const { t } = language

  /** Returns the first entry if the current value isn't in the list. */
  const next = <Item>(list: readonly Item[], current: Item, direction: number) =>
    list.includes(current) ? adjacentItem(list, list.indexOf(current), direction) : list[0]

  function cycleTheme(direction = 1) {
    // With the ids a, b and c and the current theme b, this asks for the neighbour of index 1. If
    // the current theme is no longer in the list, the result is a.
    const id = next(theme.ids(), theme.themeId(), direction)
    // An empty list has no first entry, so neither the theme nor the toast changes.
    if (!id) return
    theme.setTheme(id)
    showToast({ title: t("toast.theme.title"), description: theme.name(id) })
  }

  function cycleColorScheme(direction = 1) {
    // The list is fixed and not empty, so even an unknown scheme gives "system". The assertion
    // also relies on adjacentItem finding a neighbour.
    const scheme = next(SCHEMES, theme.colorScheme(), direction)!
    theme.setColorScheme(scheme)
    showToast({ title: t("toast.scheme.title"), description: t(`theme.scheme.${scheme}`) })
  }

  // Shows no toast, unlike the other two.
  function cycleLanguage(direction = 1) {
    const locale = next(language.locales, language.locale(), direction)
    if (locale) language.setLocale(locale)
  }

  return { cycleTheme, cycleColorScheme, cycleLanguage }
}
