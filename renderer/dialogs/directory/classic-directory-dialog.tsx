// The classic picker: one list of the known projects and of the folders that match the typed text.

import { createMemo } from "solid-js"
import type { DirectoryPickerInput } from "#renderer/dialogs/directory/dialog/directory-controller.ts"
import { toRow } from "#renderer/dialogs/directory/mode.ts"
import { nativePickerPath } from "#renderer/dialogs/directory/path.ts"
import { createDirectorySearch } from "#renderer/dialogs/directory/search.ts"
import { Dialog } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { List } from "#renderer/kit/list/list.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import "./classic-directory-dialog.css"

const GROUPS = ["projects", "folders"] as const
type Row = ReturnType<typeof toRow<(typeof GROUPS)[number]>>

export function DialogSelectDirectory(props: DirectoryPickerInput) {
  const dialog = useDialog()
  const global = useGlobal()
  const { t } = useLanguage()
  const server = createMemo(() => global.ensureServerCtx(props.server))
  const home = () => server().sync.data.path.home
  const startDirectory = () => props.start || home() || server().sync.data.path.directory
  const search = createDirectorySearch({
    get sdk() {
      return server().sdk
    },
    home,
    base: startDirectory
  })

  async function findRows(typed: string) {
    const known = server().projects.list()
    const projects = known.map(({ worktree }) => worktree).filter((path) => !isManagedFolder(path))
    const folders = (await search(typed || `${startDirectory()}/`)).filter((path) => !projects.includes(path))
    return [
      ...projects.map((path) => toRow(path, home(), "projects" as const)),
      ...folders.map((path) => toRow(path, home(), "folders" as const))
    ]
  }

  function choose({ absolute }: Row) {
    const path = nativePickerPath(absolute)
    props.onSelect(props.multiple ? [path] : path)
    dialog.close()
  }

  return (
    <Dialog title={props.title ?? t("dialog.directory.action.selectFolder")}>
      <List
        class="qv-classic-directories"
        search={{ placeholder: t("dialog.directory.path"), autofocus: true }}
        items={findRows}
        key={({ absolute }) => absolute}
        filterKeys={["search"]}
        // The search has already matched these, by a rule that also follows "..".
        skipFilter={({ group }) => group === "folders"}
        groupBy={({ group }) => group}
        groupHeader={({ items }) => t(`dialog.directory.group.${items[0]?.group ?? "folders"}`)}
        sortGroupsBy={(a, b) =>
          GROUPS.findIndex((id) => id === a.category) - GROUPS.findIndex((id) => id === b.category)
        }
        onSelect={choose}
      >
        {({ absolute }) => (
          <>
            <Icon name="folder" />
            <span data-slot="folder-name">{getFilename(absolute) || absolute}</span>
            <span data-slot="folder-path">
              <bdi>{absolute}</bdi>
            </span>
          </>
        )}
      </List>
    </Dialog>
  )
}
