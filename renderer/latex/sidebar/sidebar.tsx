// The list of the project's files.

import { createEffect, createMemo, createSignal, on, Show, untrack } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { ConfirmationDialog } from "#renderer/kit/dialog/controlled.tsx"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { flag } from "#renderer/kit/part.ts"
import { createLatexSidebar } from "#renderer/latex/sidebar/latex-sidebar-controller.ts"
import { LatexUploadPanel } from "#renderer/latex/sidebar/latex-upload-panel.tsx"
import { LatexPathEditor } from "#renderer/latex/sidebar/path-editor.tsx"
import { LatexTrash } from "#renderer/latex/sidebar/trash.tsx"
import { FolderMenu } from "#renderer/latex/sidebar/tree/file-tree-actions.tsx"
import { LatexFileTree } from "#renderer/latex/sidebar/tree/tree.tsx"
import { carriesFiles, hasLeft } from "#renderer/latex/sidebar/upload-entries.ts"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./sidebar.css"

/**
 * `controller` is read only once, when the sidebar is created. The other values are read through
 * `props` each time and may change while it is open.
 */
interface SidebarProps {
  controller: LatexController
  /** Whether the project is being deleted or a review decision is being applied. */
  locked: boolean
  /** The agent's edits that wait for a decision. */
  proposals: readonly { path: string }[]
  onSelect: (path: string) => void
  onClose: () => void
}

/**
 * Arranges the header, the file list, the trash and the delete dialog around the state of one
 * controller. `trashOpen` swaps the list for the trash, `createOpen` adds a path editor below the
 * tree, `renameOpen` replaces the row of the selected file, and a `deletePath` opens the dialog.
 * To close one of them, reset its state, as the cancel handlers do; most of these also clear
 * `error`, so that an old message does not show up in the next form.
 */
export function LatexSidebar(props: SidebarProps) {
  const { t } = useLanguage()
  // Read without tracking, so a different controller passed later is not picked up. For another
  // project's controller, the parent has to create the sidebar anew.
  const controller = untrack(() => props.controller)
  const { state, setState, transfers } = controller
  // The lock is passed as a function because `props.locked` can change after this call. A plain
  // value would stay at what it was when the sidebar was created.
  const { busy, canChange, takesDrops, commands, drop } = createLatexSidebar(controller, () => props.locked)
  // Proposals for `a.tex`, `b.tex` and `a.tex` again give 2 for `a.tex` and 1 for `b.tex`. A path
  // without proposals has no entry, and the tree then shows no badge for it.
  const pendingCounts = createMemo(
    () => new Map([...Map.groupBy(props.proposals, ({ path }) => path)].map(([path, edits]) => [path, edits.length]))
  )
  // Set while a drag over the sidebar could be dropped. It is cleared when the drag leaves and on
  // a drop anywhere inside.
  const [isDropTarget, setDropTarget] = createSignal(false)
  // One editor creates both files and folders. This decides its icon, label and placeholder, and
  // whether it may submit when it loses the focus.
  const createsFolder = () => transfers.state.kind === "folder"
  let aside!: HTMLElement

  // These changes remove the row, form or button that had the focus.
  const shown = () => [state.renameOpen, state.createOpen, state.trashOpen, state.trash]
  // `defer` skips the first run, so that opening the sidebar does not take the focus. The
  // microtask lets the current update finish, so that `reclaimFocus` looks at the new elements.
  createEffect(on(shown, () => queueMicrotask(reclaimFocus), { defer: true }))

  // Gives the focus a place in the sidebar after the element that held it is gone, so that
  // keyboard users can go on from there.
  function reclaimFocus() {
    // The body is the active element when nothing else has the focus. A focus that is already
    // elsewhere, for example in a path editor that has just opened, must not be taken away.
    if (document.activeElement !== document.body) return
    const find = (selector: string) => aside.querySelector<HTMLElement>(selector)
    // If no file is in the trash, this falls back to the first button of the header, which is the
    // back button while the trash is open.
    const inTrash = () => find('[data-slot="trashed-file"] button') ?? find("header button")
    // In the file list, the target is the row that the Tab key reaches. Without such a row, `find`
    // returns null and the focus stays where it is.
    const target = state.trashOpen ? inTrash() : find('[role="treeitem"][tabindex="0"]')
    target?.focus()
  }

  /** Down moves into the tree, Enter opens the first matching file, and Escape clears the filter. */
  function onFilterKeyDown(event: KeyboardEvent) {
    // Keys pressed during a composition belong to the input method. Enter may only accept a
    // candidate there and must not open a file.
    if (isComposing(event)) return
    // The argument is appended to the role, so `[tabindex="0"]` finds
    // `[role="treeitem"][tabindex="0"]`.
    const row = (selector: string) => aside.querySelector<HTMLElement>(`[role="treeitem"]${selector}`)
    // Enter needs a filter that is not blank; otherwise it would open whichever file comes first.
    // Only folder rows are expected to have `aria-expanded`, so its absence identifies a file.
    // Escape with an empty filter is not handled here and keeps its default.
    if (event.key === "ArrowDown") row('[tabindex="0"]')?.focus()
    else if (event.key === "Enter" && transfers.state.query.trim()) row(":not([aria-expanded])")?.click()
    else if (event.key === "Escape" && transfers.state.query) transfers.search("")
    else return
    // Reached only when a branch above took the key, even if it found no row. Other keys have
    // returned before, so typing still works.
    event.preventDefault()
  }

  // Handles drags over the sidebar as a whole, which aim at the project's root folder. A folder
  // row that takes the drop stops the event before it gets here.
  function dragOver(event: DragEvent) {
    if (!event.dataTransfer || !carriesFiles(event)) return
    // Browsers allow a drop, and respect `dropEffect`, only if this event is cancelled. That is
    // why it is cancelled even when the drop would be refused.
    event.preventDefault()
    event.stopPropagation()
    // The cursor shows that a drop would be refused.
    event.dataTransfer.dropEffect = takesDrops() ? "copy" : "none"
    // The event repeats during a drag, so the highlight also follows a change of `takesDrops`
    // before the files are released.
    setDropTarget(takesDrops())
  }

  // A function, so that the tree can create the editor in place of the row. It belongs to the
  // selected file, `state.path`, while the typed text is kept apart in `state.renamePath`;
  // cancelling therefore leaves the file's real path untouched.
  const renameEditor = () => (
    <LatexPathEditor
      icon={<FileIcon node={{ path: state.path, type: "file" }} />}
      label={t("quorvel.latex.renamePath")}
      value={state.renamePath}
      busy={busy()}
      onInput={(renamePath) => setState({ renamePath })}
      onSubmit={controller.renameFile}
      onCancel={() => setState({ renameOpen: false, error: "" })}
    />
  )

  // Hidden instead of removed while the trash is shown, so that the tree keeps its expanded folders.
  const Files = () => (
    <div data-slot="sidebar-files" hidden={state.trashOpen}>
      <TextInput
        class="qv-latex-filter"
        leadingIcon={<Icon name="search" size="small" />}
        aria-label={t("quorvel.latex.filterFiles")}
        placeholder={t("quorvel.latex.filterFiles")}
        spellcheck={false}
        value={transfers.state.query}
        showClearButton={transfers.state.query !== ""}
        onInput={(event) => transfers.search(event.currentTarget.value)}
        onKeyDown={onFilterKeyDown}
        onClearClick={() => transfers.search("")}
      />
      <div data-slot="sidebar-list">
        <LatexFileTree
          files={state.files}
          mainFile={state.project?.mainFile}
          selectedPath={state.path}
          expandedDirectory={transfers.state.folderToExpand}
          query={transfers.state.query}
          writable={controller.writable()}
          busy={busy()}
          takesDrops={takesDrops()}
          renamingPath={state.renameOpen ? state.path : undefined}
          renameEditor={renameEditor}
          pendingCounts={pendingCounts()}
          commands={commands}
          onSelect={props.onSelect}
          onDropFiles={(event, folder) => void drop(event, folder)}
        />
        <Show when={state.createOpen}>
          <LatexPathEditor
            icon={
              <FileIcon node={{ path: state.newPath || "new.tex", type: createsFolder() ? "directory" : "file" }} />
            }
            label={t(createsFolder() ? "quorvel.latex.folderName" : "quorvel.latex.filePath")}
            placeholder={createsFolder() ? "images" : "notes.tex"}
            value={state.newPath}
            busy={props.locked || state.saving || transfers.busy()}
            submitOnBlur={createsFolder() && !state.newPath.endsWith("/")}
            onInput={(newPath) => setState({ newPath })}
            onSubmit={transfers.create}
            onCancel={() => setState({ createOpen: false, newPath: "", error: "" })}
          />
        </Show>
      </div>
      <LatexUploadPanel transfers={transfers} writable={controller.writable()} />
      <Show when={controller.writable()}>
        <Button
          data-slot="upload-button"
          variant="ghost"
          icon="upload"
          label={t("quorvel.latex.dropFiles")}
          disabled={busy()}
          onClick={() => commands.chooseFiles("file", "")}
        />
      </Show>
    </div>
  )

  // A drop that reaches this element goes to the root folder, which is "". Folder rows pass their
  // own path instead.
  return (
    <aside
      data-component="latex-sidebar"
      data-drop-target={flag(isDropTarget())}
      aria-label={t("quorvel.latex.projectFiles")}
      onDragOver={dragOver}
      onDragLeave={(event) => hasLeft(event) && setDropTarget(false)}
      onDrop={(event) => void drop(event, "")}
      ref={(element) => {
        // As `ref` is a function here, Solid does not assign the variable itself. `reclaimFocus`
        // and the filter's keys search inside this element and need it to be set.
        aside = element
        // Folder rows stop the propagation of their drops, so this listens in the capture phase.
        aside.addEventListener("drop", () => setDropTarget(false), true)
      }}
    >
      <header>
        <Show when={state.trashOpen}>
          <ToolButton
            icon="back"
            size="small"
            label={t("quorvel.latex.backToFiles")}
            onClick={() => setState({ trashOpen: false })}
          />
        </Show>
        <h2>{t(state.trashOpen ? "quorvel.latex.trash" : "quorvel.latex.projectFiles")}</h2>
        <Show when={controller.writable() && !state.trashOpen}>
          <FolderMenu folder="" icon="plus" label={t("quorvel.latex.addFiles")} disabled={busy()} commands={commands} />
        </Show>
        <ToolButton
          icon="close"
          size="small"
          label={t("quorvel.writing.collapseFiles")}
          onClick={() => props.onClose()}
        />
      </header>
      <Files />
      <Show when={state.trashOpen}>
        <LatexTrash controller={controller} canRestore={canChange()} />
      </Show>
      <ConfirmationDialog
        open={state.deletePath !== ""}
        title={t("quorvel.latex.deleteFile")}
        description={t(
          controller.compilation.hasWaitingChange()
            ? "quorvel.latex.awaitingCompile"
            : "quorvel.latex.deleteFileDescription"
        )}
        target={state.deletePath}
        error={state.error}
        busy={state.saving}
        confirmDisabled={!canChange()}
        confirmLabel={t("quorvel.latex.deleteFile")}
        cancelLabel={t("common.cancel")}
        onConfirm={() => void controller.deleteFile()}
        onCancel={() => setState({ deletePath: "", error: "" })}
      />
    </aside>
  )
}
