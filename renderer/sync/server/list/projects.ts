// The open and the recently closed projects of a server.

import type { Accessor } from "solid-js"
import { pathKey } from "#renderer/kit/path-key.ts"
import type { State } from "#renderer/kit/state.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import type { ListedProject, ServerRecord } from "#renderer/sync/server/list/record.ts"

export type ServerProjects = ReturnType<typeof createServerProjects>

export const RECENTLY_CLOSED_HISTORY_LIMIT = 16

interface Lists {
  open: ListedProject[]
  closed: string[]
}

export function createServerProjects(scope: Accessor<ServerScope>, [record, update]: State<ServerRecord>) {
  function changeLists(edit: (lists: Lists) => void) {
    // Read before `update`, which runs the change again if the record wasn't loaded yet. The scope may differ by then.
    const key = scope()
    update((draft) => {
      draft.projects[key] ??= []
      draft.recentlyClosed[key] ??= []
      const lists = { open: draft.projects[key], closed: draft.recentlyClosed[key] }
      edit(lists)
      draft.projects[key] = lists.open
      draft.recentlyClosed[key] = lists.closed
    })
  }

  const setExpanded = (directory: string, expanded: boolean) =>
    changeLists(({ open }) => {
      const project = open.find(({ worktree }) => worktree === directory)
      if (project) project.expanded = expanded
    })

  return {
    list: (): readonly Readonly<ListedProject>[] => record.projects[scope()] ?? [],
    recentlyClosed: (): readonly string[] => record.recentlyClosed[scope()] ?? [],
    last: () => record.lastProject[scope()],
    touch(directory: string) {
      const key = scope()
      update((draft) => (draft.lastProject[key] = directory))
    },
    open: (directory: string) =>
      changeLists((lists) => {
        lists.closed = withoutPath(lists.closed, directory)
        if (lists.open.some(({ worktree }) => worktree === directory)) return
        lists.open = [{ worktree: directory, expanded: true }, ...lists.open]
      }),
    close: (directory: string) =>
      changeLists((lists) => {
        lists.open = withoutProject(lists.open, directory)
        lists.closed = [directory, ...withoutPath(lists.closed, directory)].slice(0, RECENTLY_CLOSED_HISTORY_LIMIT)
      }),
    /** Removes the project without adding it to the recently closed ones. */
    remove: (directory: string) => changeLists((lists) => (lists.open = withoutProject(lists.open, directory))),
    /** Changes the path of a project. */
    rename(from: string, to: string) {
      const key = scope()
      changeLists((lists) => {
        if (lists.open.some(({ worktree }) => worktree === to)) lists.open = withoutProject(lists.open, from)
        for (const project of lists.open) if (project.worktree === from) project.worktree = to
      })
      update((draft) => draft.lastProject[key] === from && (draft.lastProject[key] = to))
    },
    expand: (directory: string) => setExpanded(directory, true),
    collapse: (directory: string) => setExpanded(directory, false),
    move: (directory: string, index: number) =>
      changeLists(({ open }) => {
        const from = open.findIndex(({ worktree }) => worktree === directory)
        if (from >= 0 && from !== index) open.splice(index, 0, ...open.splice(from, 1))
      })
  }
}

const withoutProject = (projects: ListedProject[], directory: string) =>
  projects.filter(({ worktree }) => worktree !== directory)

const withoutPath = (paths: string[], directory: string) => paths.filter((path) => pathKey(path) !== pathKey(directory))
