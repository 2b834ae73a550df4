// Keeps the state of all previews while their rows are scrolled out of view, and shows one of them in fullscreen.

import { Dialog as Base } from "@kobalte/core/dialog"
import { createContext, createSignal, type ParentProps, Show, useContext } from "solid-js"
import { DialogBody, DialogFrame, DialogHeader, DialogTitle } from "#renderer/kit/dialog/dialog-frame.tsx"
import { rememberOpener } from "#renderer/kit/dialog/opener.ts"
import { DialogOverlay } from "#renderer/kit/dialog/overlay.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import {
  type ArtifactSource,
  type ArtifactView,
  type ArtifactViews,
  type CardView,
  createArtifact,
  createViewStates
} from "#renderer/timeline/artifact/artifact.ts"
import { FileLabel } from "#renderer/timeline/artifact/label.tsx"
import { ArtifactPreview, PreviewActions } from "#renderer/timeline/artifact/preview.tsx"
import { MessageActionButton } from "#renderer/timeline/part/action.tsx"
import "#renderer/kit/dialog/stack.css"
import "./stage.css"

const Context = createContext<ReturnType<typeof createStage>>()

export function useArtifactStage() {
  const stage = useContext(Context)
  if (!stage) throw new Error("An artifact card must stand in an ArtifactStage")
  return stage
}

export function ArtifactStage(props: ParentProps) {
  const stage = createStage()
  return (
    <Context.Provider value={stage}>
      {props.children}
      <Show when={stage.enlarged()}>
        {(source) => <Fullscreen {...source()} views={stage.views} onClose={() => stage.enlarge(undefined)} />}
      </Show>
    </Context.Provider>
  )
}

function createStage() {
  const [enlarged, enlarge] = createSignal<ArtifactSource>()
  return { cards: createViewStates<CardView>(), views: createViewStates<ArtifactView>(), enlarged, enlarge }
}

function Fullscreen(props: ArtifactSource & { views: ArtifactViews; onClose: () => void }) {
  const { t } = useLanguage()
  // oxlint-disable-next-line solid/reactivity -- a stage keeps its views
  const artifact = createArtifact(props, props.views, () => true)
  const returnFocus = rememberOpener()

  function close() {
    props.onClose()
    returnFocus()
  }

  function openBeside() {
    props.onOpenFile?.(props.filePath)
    close()
  }

  return (
    <Base open onOpenChange={close}>
      <Base.Portal>
        <DialogOverlay onDismiss={close} />
        <div data-dialog-layer="controlled">
          <DialogFrame
            containerClass="artifact-fullscreen"
            bodyLayout="edge-to-edge"
            onEscapeKeyDown={(event) => isComposing(event) && event.preventDefault()}
          >
            <DialogHeader>
              <DialogTitle>
                <FileLabel path={props.filePath} />
              </DialogTitle>
              <span data-slot="artifact-badge">{t(`ui.artifact.${props.source}`)}</span>
              <span data-slot="artifact-actions">
                <PreviewActions artifact={artifact} previewing />
                <Show when={props.onOpenFile}>
                  <MessageActionButton icon="open-file" label={t("ui.artifact.openBeside")} onClick={openBeside} />
                </Show>
              </span>
            </DialogHeader>
            <DialogBody data-kind={artifact.kind()}>
              <ArtifactPreview artifact={artifact} fullscreen />
            </DialogBody>
          </DialogFrame>
        </div>
      </Base.Portal>
    </Base>
  )
}
