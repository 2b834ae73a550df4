/*
 * Draws a patch call as a folding card with an accordion of its files. The entries that patchFiles
 * reads from the metadata feed both the title line and the accordion. Which items are open follows
 * from a default that is fixed when the first files arrive, until the user toggles one and that
 * choice takes over. The diff of an item waits for the item to open, unless deferContent is false.
 */
import { createMemo, createSignal, Index, Show } from "solid-js"
import { DiffChanges } from "#renderer/content/diff/changes.tsx"
import { Accordion } from "#renderer/kit/panel/accordion.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { OwnFolder } from "#renderer/timeline/artifact/own-folder.tsx"
import { BasicTool, ToolTitle } from "#renderer/timeline/tool/basic.tsx"
import { isPending } from "#renderer/timeline/tool/call.ts"
import { type PatchFileEntry, patchFiles } from "#renderer/timeline/tool/card/edit/change.ts"
import { FileTitle } from "#renderer/timeline/tool/card/edit/file.tsx"
import { ChangeView, ToolFileItem } from "#renderer/timeline/tool/card/edit/section.tsx"
import { describeCall, fileCount } from "#renderer/timeline/tool/info.ts"
import { createDeferredOpen } from "#renderer/timeline/tool/open.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/** One call that adds, updates, moves or deletes any number of files. */
export function PatchCard(props: ToolRendererProps) {
  const language = useLanguage()
  // Comes from the metadata and not from the input, so the list is empty until the call has
  // reported its files.
  const files = createMemo(() => patchFiles(props.metadata["files"]))
  // A lone file gets a title line with its name and counts; several share a line with their
  // number.
  const singleFile = () => (files().length === 1 ? files()[0] : undefined)
  // Determined once, when the first files arrive. If there are several, deleted ones start closed.
  const initiallyExpanded = createMemo<string[] | undefined>((settled) => {
    // The argument is the memo's previous value. Returning it keeps files that arrive later from
    // changing what is open. An added A and a deleted B give [A], while a deleted B alone gives
    // [B].
    if (settled || files().length === 0) return settled
    return files().flatMap((file) => (singleFile() || file.type !== "delete" ? [file.filePath] : []))
  })
  // Undefined means that the user has not toggled anything yet. An empty list means that all items
  // were closed by hand, and ?? lets it stand.
  const [userExpanded, setUserExpanded] = createSignal<string[]>()
  const expanded = () => userExpanded() ?? initiallyExpanded() ?? []

  const title = () => describeCall(language, props.tool).title
  const line = () => (
    <Show
      when={singleFile()}
      fallback={
        <>
          <ToolTitle title={title()} subtitle={fileCount(language, files().length)} pending={isPending(props.status)} />
          <Show when={files()[0]}>
            {(file) => <OwnFolder path={file().relativePath} onOpenInApp={props.onOpenInApp} />}
          </Show>
        </>
      }
    >
      {(file) => (
        <FileTitle
          title={title()}
          path={file().relativePath}
          status={props.status}
          counts={<DiffChanges changes={file().change} />}
          onOpenInApp={props.onOpenInApp}
        />
      )}
    </Show>
  )

  // With no files there is nothing to unfold, so the details are hidden even if the caller wants
  // them.
  return (
    <BasicTool
      {...props}
      trigger={line}
      hideDetails={props.hideDetails || files().length === 0}
      defer={props.deferContent !== false}
    >
      <Accordion multiple value={expanded()} onChange={setUserExpanded} data-scope="tool-files">
        <Index each={files()}>
          {(file) => <PatchedFile {...props} file={file()} expanded={expanded().includes(file().filePath)} />}
        </Index>
      </Accordion>
    </BasicTool>
  )
}

/**
 * An update has no word of its own, which makes the item fall back to its counts of changed lines.
 */
const actions = { add: "created", delete: "deleted", move: "moved", update: undefined } as const

/**
 * The item is identified by filePath, the same value that the list of open items holds, but it
 * shows relativePath. For a moved file, the target is in the tooltip of the action.
 */
function PatchedFile(props: ToolRendererProps & { file: PatchFileEntry; expanded: boolean }) {
  const { t } = useLanguage()
  const ready = createDeferredOpen(() => props.expanded)
  return (
    <ToolFileItem
      value={props.file.filePath}
      type={props.file.type}
      path={props.file.relativePath}
      actions={
        <Show when={actions[props.file.type]} fallback={<DiffChanges changes={props.file.change} />}>
          {(action) => <span title={props.file.movePath}>{t(`ui.patch.action.${action()}`)}</span>}
        </Show>
      }
    >
      <Show when={props.deferContent === false || ready()}>
        <ChangeView {...props} change={props.file.change} />
      </Show>
    </ToolFileItem>
  )
}
