import { createEffect, createMemo, For, type JSX, Match, Show, Switch, untrack } from "solid-js"
import { TextShimmer } from "#renderer/kit/display/text/shimmer.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { type ArtifactSource, type CardView, createArtifact } from "#renderer/timeline/artifact/artifact.ts"
import { getArtifactKind, isBinaryDocument } from "#renderer/timeline/artifact/kind.ts"
import { FileLabel } from "#renderer/timeline/artifact/label.tsx"
import { OwnFolder } from "#renderer/timeline/artifact/own-folder.tsx"
import { ArtifactPreview, PreviewActions } from "#renderer/timeline/artifact/preview.tsx"
import { textOfContent } from "#renderer/timeline/artifact/read-content.ts"
import { SourceText } from "#renderer/timeline/artifact/source.tsx"
import { useArtifactStage } from "#renderer/timeline/artifact/stage.tsx"
import { MessageActionButton } from "#renderer/timeline/part/action.tsx"
import { isPending, type ToolStatus } from "#renderer/timeline/tool/call.ts"
import { createOpenState, type OpenStateProps } from "#renderer/timeline/tool/open.ts"
import "./card.css"

interface ArtifactCardProps extends ArtifactSource, OpenStateProps {
  /** Identifies the card if it stands for several calls. The default is `revision`. */
  cardKey?: string | undefined
  status: ToolStatus
  /** What the agent got of a file that it has read, if it isn't the whole file. */
  received?: string | undefined
  /**
   * Shows what the call has written or changed. For a read it shows only the call, and the card adds the file's text.
   */
  codeView: JSX.Element
  /** The numbers of added and deleted lines. */
  counts?: JSX.Element
}

const tabs = [
  { name: "preview", icon: "eye" },
  { name: "code", icon: "code" }
] as const

/** The card of a file that the agent has read, written or edited, with a preview. */
export function InlineArtifactCard(props: ArtifactCardProps) {
  const stage = useArtifactStage()
  const { t } = useLanguage()
  const key = () => props.cardKey ?? props.revision
  const view = () => stage.cards.of(key())
  const updateView = (next: CardView) => stage.cards.change(key(), next)
  const pending = () => isPending(props.status)
  const [changesOpen, setChangesOpen] = createOpenState(props)
  const isEditedDocument = () => props.source === "edit" && getArtifactKind(props.filePath) === "document"
  // What the agent writes or draws is meant for the user, so it can't be collapsed.
  const collapsible = () => props.source === "read" || isEditedDocument()
  const expanded = createMemo(() => !collapsible() || Boolean(view().expanded) || (isEditedDocument() && changesOpen()))
  const firstTab = () => (isEditedDocument() ? "code" : "preview")
  const hasText = () => getArtifactKind(props.filePath) !== "image" && !isBinaryDocument(props.filePath)
  // A preview that the user has opened stays open when the file is edited.
  const tab = createMemo(() => (hasText() && view().tab) || (view().expanded ? "preview" : firstTab()))
  const isShown = () => expanded() && !pending()
  const previewing = () => isShown() && tab() === "preview"
  const artifact = createArtifact(props, stage.views, () => previewing() || (isShown() && props.source === "read"))
  const openBeside = () => props.onOpenFile?.(props.filePath)
  const badge = () =>
    pending() ? t(`ui.artifact.${props.source}.pending`) : (props.received ?? t(`ui.artifact.${props.source}`))

  function toggle() {
    if (!collapsible()) return
    const next = !expanded()
    if (isEditedDocument()) setChangesOpen(next)
    updateView({ expanded: next && props.source === "read" })
  }

  /** Copies the props, because the fullscreen view may outlive this card. */
  function enlarge() {
    const { filePath, content, source, revision } = props
    const { onOpenFile, onOpenInApp, filePresentation, loadFile, getFileContent } = props
    const access = { onOpenFile, onOpenInApp, filePresentation, loadFile, getFileContent }
    stage.enlarge({ filePath, content, source, revision, ...access })
  }

  // Updates the fullscreen view when the agent changes its file again.
  createEffect(() => {
    const shown = untrack(stage.enlarged)
    const isLater = props.revision > (shown?.revision ?? "")
    if (!pending() && isLater && shown?.filePath === props.filePath) untrack(enlarge)
  })

  return (
    <div data-component="inline-artifact" data-expanded={flag(expanded())}>
      <div data-slot="artifact-header">
        <div data-slot="artifact-name" data-collapsible={flag(collapsible())} onClick={toggle}>
          <FileLabel path={props.filePath} onOpen={props.onOpenFile && openBeside} />
          <span data-slot="artifact-badge">
            <TextShimmer text={badge()} active={pending()} />
          </span>
          {props.counts}
          <Show when={props.source !== "read" && !pending()}>
            <OwnFolder path={props.filePath} onOpenInApp={props.onOpenInApp} />
          </Show>
          <Show when={collapsible()}>
            <MessageActionButton
              size="small"
              icon={expanded() ? "chevron-down" : "chevron-right"}
              label={t(expanded() ? "ui.message.collapse" : "ui.message.expand")}
              aria-expanded={expanded()}
            />
          </Show>
        </div>
        <Show when={isShown()}>
          <span data-slot="artifact-actions">
            <PreviewActions artifact={artifact} previewing={previewing()} />
            <Show when={previewing() && artifact.available()}>
              <MessageActionButton icon="fullscreen" label={t("ui.artifact.fullscreen")} onClick={enlarge} />
            </Show>
            <For each={hasText() && tabs}>
              {({ name, icon }) => (
                <MessageActionButton
                  icon={icon}
                  label={t(name === "code" && props.source === "edit" ? "ui.artifact.changes" : `ui.artifact.${name}`)}
                  aria-pressed={tab() === name}
                  onClick={() => updateView({ tab: name })}
                />
              )}
            </For>
            <Show when={props.onOpenFile}>
              <MessageActionButton icon="open-file" label={t("ui.artifact.openBeside")} onClick={openBeside} />
            </Show>
          </span>
        </Show>
      </div>
      <Show when={expanded()}>
        <div data-slot="artifact-body" data-kind={artifact.kind()}>
          <Switch fallback={<ArtifactPreview artifact={artifact} />}>
            <Match when={pending()}>
              <div data-slot="artifact-notice">{t("ui.artifact.generating")}</div>
            </Match>
            <Match when={tab() === "code"}>
              <div data-slot="artifact-code" data-scrollable="">
                {props.codeView}
                <Show when={props.source === "read" && artifact.content()}>
                  {(file) => <SourceText path={props.filePath} text={textOfContent(file())} />}
                </Show>
              </div>
            </Match>
          </Switch>
        </div>
      </Show>
    </div>
  )
}
