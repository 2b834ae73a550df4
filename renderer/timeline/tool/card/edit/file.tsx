// The cards of the tools that change one file.

import { createMemo, Index, type JSX, type ParentProps, Show } from "solid-js"
import { optionalText, recordOf, textOf } from "#common/json.ts"
import { DiffChanges } from "#renderer/content/diff/changes.tsx"
import { type DiffRecord, expectedDiffHeight } from "#renderer/content/diff/record.ts"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { WhenNear } from "#renderer/kit/scroll/when-near.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useData } from "#renderer/state/directory/data.ts"
import { InlineArtifactCard } from "#renderer/timeline/artifact/card.tsx"
import { isArtifactFile } from "#renderer/timeline/artifact/kind.ts"
import { OwnFolder } from "#renderer/timeline/artifact/own-folder.tsx"
import { SourceText } from "#renderer/timeline/artifact/source.tsx"
import { MessageActionButton } from "#renderer/timeline/part/action.tsx"
import { BasicTool, Subtitle, ToolTitle } from "#renderer/timeline/tool/basic.tsx"
import { isPending, metadataOf } from "#renderer/timeline/tool/call.ts"
import { getDiagnostics, readEdit } from "#renderer/timeline/tool/card/edit/change.ts"
import { ChangeView, DiagnosticsDisplay, ToolFileAccordion } from "#renderer/timeline/tool/card/edit/section.tsx"
import { describeCall, projectPath } from "#renderer/timeline/tool/info.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/**
 * Additions and deletions together have to exceed this: 60 and 40 are still drawn in full, 61 and
 * 40 are virtualized.
 */
const LONG_DIFF_LINES = 100
/** These fill the box in which the diffs of one file scroll. */
const DIFFS_IN_VIEW = 3

/**
 * Shows a call together with the earlier edits handed to it, oldest first and its own change last.
 * All of them are read against the path of this call, and the counts in the title cover them all.
 */
export function EditCard(props: ToolRendererProps) {
  // The path that the tool has reported wins; the one from the input serves until then.
  const path = () => textOf(recordOf(props.metadata["filediff"])["file"]) || textOf(props.input["filePath"])
  // The props already carry input and metadata, so they can stand in the list as they are, while
  // earlier parts have to be unpacked first.
  const changes = createMemo(() =>
    [...(props.earlierEdits ?? []).map((part) => ({ input: part.state.input, metadata: metadataOf(part) })), props].map(
      (call) => readEdit(call, path())
    )
  )
  // The diff of an artifact scrolls in a box of its own, so a long one can be virtualized.
  const isLongDiff = ({ additions, deletions }: DiffRecord) =>
    isArtifactFile(path()) && additions + deletions > LONG_DIFF_LINES
  // The spread comes first so that the attributes after it win. The content is taken from this
  // call alone, since its change is the latest one.
  return (
    <FileCard
      {...props}
      source="edit"
      path={path()}
      content={optionalText(recordOf(props.metadata["filediff"])["after"])}
      counts={<DiffChanges changes={changes()} />}
    >
      <Index each={changes()}>
        {(change, index) => {
          // A function, so that a diff is built just in the branch that shows it. Indexes 0 to 2
          // are drawn at once; from 3 on, a box of the expected height holds the place, which
          // keeps the scroll position from jumping much.
          const diff = () => (
            <ChangeView {...props} virtualizeDiff={props.virtualizeDiff || isLongDiff(change())} change={change()} />
          )
          // A turn can change a file a hundred times, and each diff takes as long to draw as a page of text.
          return (
            <div data-slot="tool-edit">
              <Show when={index >= DIFFS_IN_VIEW} fallback={diff()}>
                <WhenNear height={expectedDiffHeight(change())}>{diff()}</WhenNear>
              </Show>
            </div>
          )
        }}
      </Index>
    </FileCard>
  )
}

/**
 * Draws the text from the input, so it does not depend on anything that the tool reports. A
 * missing and an empty text both count as empty, which leaves the file section out of the folding
 * card.
 */
export function WriteCard(props: ToolRendererProps) {
  const path = () => textOf(props.input["filePath"])
  const content = () => optionalText(props.input["content"])
  return (
    <FileCard {...props} source="write" path={path()} content={content()} empty={!content()}>
      <SourceText path={path()} text={content() ?? ""} onRendered={props.onContentRendered} />
    </FileCard>
  )
}

/** The title line of a call that has changed a single file. */
export function FileTitle(
  props: { title: string; path: string; counts?: JSX.Element } & Pick<
    ToolRendererProps,
    "status" | "onOpenFile" | "onOpenInApp"
  >
) {
  const data = useData()
  const { t } = useLanguage()
  const directory = () => getDirectory(projectPath(props.path, data.directory))
  // The title line is the trigger of the card, so without stopping the event a click on the name
  // would also toggle the card.
  function open(event?: Event) {
    event?.stopPropagation()
    props.onOpenFile?.(props.path)
  }
  // Until the call has ended there is just the title, because the path may still be incomplete or
  // the file unchanged. The name becomes clickable only if the caller passes onOpenFile.
  return (
    <>
      <ToolTitle title={props.title} pending={isPending(props.status)} />
      <Show when={!isPending(props.status) && props.path}>
        <Subtitle text={getFilename(props.path)} onClick={props.onOpenFile && open} />
        <Show when={directory()}>{(text) => <Subtitle text={text()} />}</Show>
        <OwnFolder path={props.path} onOpenInApp={props.onOpenInApp} />
        <Show when={props.onOpenFile}>
          <MessageActionButton size="small" icon="open-file" label={t("ui.sessionReview.openFile")} onClick={open} />
        </Show>
        {props.counts}
      </Show>
    </>
  )
}

interface FileCardProps extends ParentProps<ToolRendererProps> {
  /**
   * Chooses the title through describeCall, in place of the tool name in the props.
   */
  source: "edit" | "write"
  path: string
  /** The whole file after the call, if known. */
  content: string | undefined
  /**
   * Leaves out the section with the file in the folding card. The artifact card does not look at
   * it here.
   */
  empty?: boolean
  /**
   * Appears in the title line and again in the header of the file section.
   */
  counts?: JSX.Element
}

/**
 * Chooses between two frames for the same children: artifact files get an inline card with the
 * children as its code view, other files a folding card. Errors from the language server are
 * listed in both cases, inside the folding card but below the artifact card.
 */
function FileCard(props: FileCardProps) {
  const language = useLanguage()
  const line = () => (
    <FileTitle
      title={describeCall(language, props.source).title}
      path={props.path}
      status={props.status}
      counts={props.counts}
      onOpenFile={props.onOpenFile}
      onOpenInApp={props.onOpenInApp}
    />
  )
  // The server lists diagnostics by absolute path, even if the model has given a relative one.
  const diagnostics = () =>
    getDiagnostics(props.metadata["diagnostics"], textOf(props.metadata["filepath"]) || props.path)
  // An unset deferContent counts as true, so the body is deferred unless the caller passes false.
  return (
    <Show
      when={isArtifactFile(props.path)}
      fallback={
        <BasicTool {...props} trigger={line} defer={props.deferContent !== false}>
          <Show when={props.path && !props.empty}>
            <ToolFileAccordion path={props.path} actions={props.counts}>
              {props.children}
            </ToolFileAccordion>
          </Show>
          <DiagnosticsDisplay diagnostics={diagnostics()} />
        </BasicTool>
      }
    >
      <InlineArtifactCard {...props} filePath={props.path} codeView={props.children} />
      <DiagnosticsDisplay diagnostics={diagnostics()} />
    </Show>
  )
}
