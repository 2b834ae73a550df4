/*
 * Mounting starts the import of the editor, and two signals record its outcome: the loaded
 * component or a failure. Until the component is there, a notice takes its place, whose button
 * runs the same load again.
 */
import { type Component, createSignal, onMount, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { loadLatexEditor } from "#renderer/latex/editor/loader.ts"
import type { LatexEditorProps } from "#renderer/latex/editor/props.ts"
import { useLatexRecovery } from "#renderer/latex/source/recovery.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./editor.css"

/** Loads the source editor on first use and fills the parent with it. */
export function LatexEditor(props: LatexEditorProps) {
  const { t } = useLanguage()
  const [editor, setEditor] = createSignal<Component<LatexEditorProps>>()
  const [failed, setFailed] = createSignal(false)
  const isSlow = createDelayedPending(() => !editor() && !failed())

  const load = useLatexRecovery()("editor-import", async () => {
    // A retry counts as pending again, so the alert and its button disappear until this attempt
    // ends.
    setFailed(false)
    try {
      const { LatexSourceEditor } = await loadLatexEditor()
      // Solid's setter calls a function it is given as an updater, so the component is wrapped in
      // one that returns it.
      setEditor(() => LatexSourceEditor)
    } catch (error) {
      setFailed(true)
      // Thrown again so that the recovery wrapper sees the failure too.
      throw error
    }
  })
  onMount(() => void load())

  const EditorNotice = () => (
    <div data-component="latex-editor-notice">
      <Show when={isSlow()}>
        <LoadingStatus>{t("quorvel.latex.editorLoading")}</LoadingStatus>
      </Show>
      <Show when={failed()}>
        <p role="alert">{t("quorvel.latex.editorFailed")}</p>
        <Button size="small" onClick={() => void load()}>
          {t("quorvel.workspace.refresh")}
        </Button>
      </Show>
    </div>
  )

  return (
    <Show when={editor()} keyed fallback={<EditorNotice />}>
      {(Editor) => <Editor {...props} />}
    </Show>
  )
}
