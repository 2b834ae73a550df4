// The menu for choosing a draft's project. The focus stays in its search field.

import { type Accessor, batch, createMemo, createSignal } from "solid-js"
import { afterMenuCloses } from "#renderer/kit/menu/menu-actions.ts"
import { pathKey } from "#renderer/kit/path-key.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { PromptProject, PromptProjectControls } from "#renderer/session/draft/project/prompt-project.ts"
import { displayName } from "#renderer/state/project/avatar.ts"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import { ServerConnection, serverName } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

export type PromptProjectController = ReturnType<typeof createPromptProjectController>

// The keys of the options are also the ids of their elements.
export const MANAGED_KEY = "prompt-project-managed"
export const ADD_KEY = "prompt-project-add"
/**
 * Encoding also escapes colons and spaces, so the two parts cannot run together and the result is
 * valid as an element id. Without a server, "/a b" gives "prompt-project::%2Fa%20b".
 */
export const projectKey = ({ server, worktree }: PromptProject) =>
  `prompt-project:${encodeURIComponent(server?.key ?? "")}:${encodeURIComponent(worktree)}`

export function createPromptProjectController(input: {
  controls: Accessor<PromptProjectControls>
  onDone: () => void
}) {
  const { controls, onDone } = input
  const server = useServer()
  const { t } = useLanguage()
  const [open, setIsOpen] = createSignal(false)
  const [search, setText] = createSignal("")
  // The option last asked for. The search may have hidden it, so read `active` instead.
  const [wantedKey, setActive] = createSignal<string>()
  // This flag and the next are plain variables: they are read when the menu closes and nothing has
  // to render from them.
  let returnsFocus = true
  let interruptsWriting = false

  const servers = createMemo(() =>
    server.list().map((connection) => ({ key: ServerConnection.key(connection), name: serverName(connection) }))
  )
  const projects = createMemo(() => searchProjects(controls().available, search()))
  const selected = createMemo(() => projectOfDraft(controls()))
  // `isManagedFolder` recognises the folder by its path. It is needed without a draft, and until the app has inspected
  // the folder after a start.
  const managedActive = () => controls().managed?.active || isManagedFolder(controls().directory)
  // The managed entry obeys the search like a project does, matched by its translated name.
  const showManaged = () => controls().managed !== undefined && includesWords(t("quorvel.mode.managed"), search())

  // Yields an empty string if the draft belongs to no listed project. No option has that key, so
  // `active` then falls back to the first one.
  function selectedValue() {
    const project = selected()
    return managedActive() ? MANAGED_KEY : project ? projectKey(project) : ""
  }

  // The order here is the order of the arrow keys and has to match the order on screen. The entry
  // for adding is there for every search, so the list is never empty.
  const keys = createMemo(() => [...(showManaged() ? [MANAGED_KEY] : []), ...projects().map(projectKey), ADD_KEY])
  const active = createMemo(() => keys().find((key) => key === wantedKey()) ?? keys()[0] ?? ADD_KEY)

  // Opening resets the search, both flags and the active option. Closing leaves the flags alone,
  // because `returnsFocus` may still be read afterwards.
  function setOpen(next: boolean) {
    batch(() => {
      setIsOpen(next)
      if (!next) return
      returnsFocus = true
      interruptsWriting = false
      setText("")
      setActive(selectedValue())
    })
  }

  /** Called by the keyboard shortcut. Escape then returns the focus to the editor. */
  function openFromText() {
    setOpen(true)
    // Must follow `setOpen(true)`, which resets this flag to false.
    interruptsWriting = true
  }

  function setSearch(text: string) {
    batch(() => {
      setText(text)
      // Forgetting the wanted key makes the first match active, so the highlight follows the typed
      // text.
      setActive()
    })
  }

  /** Closes the menu without returning the focus to its button. */
  function closeWithoutFocus() {
    returnsFocus = false
    setOpen(false)
  }

  // The common way out for every choice. The callback is registered before the menu is closed. It
  // focuses the editor first and then runs the action, so an action that moves the focus itself
  // has the last word.
  function choose(action?: () => void) {
    afterMenuCloses(() => {
      onDone()
      action?.()
    })
    closeWithoutFocus()
  }

  // After the shortcut, `choose()` without an action closes the menu and calls `onDone`. Otherwise
  // the menu just closes, and `returnsFocus` stays true.
  const dismiss = () => (interruptsWriting ? choose() : setOpen(false))

  return {
    open,
    setOpen,
    openFromText,
    dismiss,
    closeWithoutFocus,
    returnsFocus: () => returnsFocus,
    search,
    setSearch,
    active,
    setActive: (key: string) => void setActive(key),
    // Wraps around at both ends. With four keys, a step of -1 from index 0 gives `at(-1)`, the
    // last key; a step of 1 from index 3 gives 4 % 4 = 0, the first.
    moveActive: (step: 1 | -1) => void setActive(keys().at((keys().indexOf(active()) + step) % keys().length)),
    activeProject: () => projects().find((project) => projectKey(project) === active()),
    servers,
    projects,
    selected,
    selectedValue,
    directory: () => controls().directory,
    showManaged,
    managedActive,
    preparing: () => controls().managed?.pending ?? false,
    // A managed folder counts as a choice, even if no project is available.
    empty: () => controls().available.length === 0 && !controls().managed,
    select: ({ worktree, server }: PromptProject) => choose(() => controls().select(worktree, server?.key)),
    add: (serverKey?: string) => choose(() => controls().add(t("session.new.project.new"), serverKey)),
    selectManaged: () => choose(() => void controls().managed?.select())
  }
}

/** Searches paths only if no name matches, because every path contains the name of the home folder. */
function searchProjects(projects: readonly PromptProject[], search: string) {
  // An empty search matches every name, so the full list appears without the path search.
  const matchesByName = projects.filter((project) => includesWords(displayName(project), search))
  return matchesByName.length > 0 ? matchesByName : projects.filter(({ worktree }) => includesWords(worktree, search))
}

/**
 * Each word must occur somewhere, in whatever order: "app my" finds "My App". NFKC makes
 * full-width letters equal to ordinary ones. Extra spaces at the ends produce empty words, which
 * match everything.
 */
function includesWords(text: string, search: string) {
  const foldCase = (value: string) => value.normalize("NFKC").toLowerCase()
  const words = foldCase(search).split(/\s+/)
  return words.every((word) => foldCase(text).includes(word))
}

function projectOfDraft({ available, directory, server }: PromptProjectControls) {
  const isHere = (path: string) => pathKey(path) === pathKey(directory)
  // The same path can exist on several servers, so only projects of the draft's server are
  // compared.
  const projects = available.filter((project) => project.server?.key === server)
  // A project's own worktree takes precedence over another project's sandboxes. A draft in
  // "/repo-b" belongs to "/repo" if that project lists it as a sandbox and no project has it as
  // its worktree.
  return projects.find(({ worktree }) => isHere(worktree)) ?? projects.find(({ sandboxes }) => sandboxes?.some(isHere))
}
