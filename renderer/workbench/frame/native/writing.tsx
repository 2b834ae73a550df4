/*
 * Opens a writing document, or the first one of a project, in a product view, and loads it again
 * when its revision changes. Each change of target or revision goes through attempt, which
 * supersedes earlier work and then opens or reloads. That choice depends on shownID, which the
 * subscription keeps at the document the page reports.
 */
import { createEffect, createMemo, on, onCleanup } from "solid-js"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createProductView } from "#renderer/workbench/frame/native/product.tsx"
import { sidebarLabels } from "#renderer/workbench/frame/native/viewport.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

interface WritingCanvasProps {
  documentID: string
  projectID: string
  /** Increases when a tool has changed the document. */
  revision: number
  onClose: () => void
}

/** Shows the writing product in a panel, if the main process has no views for tabs. */
export function WritingCanvas(props: WritingCanvasProps) {
  const { native } = useShell()
  const { t } = useLanguage()
  const view = createProductView(
    () => "lambrek",
    () => props.onClose()
  )
  /** The document that is visible now: the user can switch documents inside the page. */
  let shownID: string | undefined

  createEffect(() => {
    // A page without a document reports null, which leaves shownID undefined. A refresh then opens
    // the target again.
    const stop = native?.writing?.subscribe((state) => (shownID = state.documentID ?? undefined), sidebarLabels(t))
    onCleanup(() => stop?.())
  })

  const targetID = createMemo(() => props.documentID || props.projectID)
  const revision = createMemo(() => props.revision)
  createEffect(
    on([targetID, revision], ([targetID], previous) => {
      // With document "a" requested and shown, a new revision reloads it. If the user has switched
      // to "b" inside the page, the same revision opens "a" instead. The first run has no previous
      // target and opens.
      const isReload = targetID === previous?.[0] && (!props.documentID || shownID === props.documentID)
      attempt(isReload ? reload : open)
    })
  )

  function attempt(work: (isNewest: () => boolean) => Promise<unknown>) {
    // An error of superseded work is dropped, so it cannot mark the newer page as failed.
    const isNewest = view.supersedeRequests()
    work(isNewest).catch((error) => isNewest() && view.fail(error))
  }

  const reload = async () =>
    shownID && native?.writing?.refresh ? native.writing.refresh(shownID) : native?.navigate?.("reload")

  async function open(isNewest: () => boolean) {
    if (props.documentID || !props.projectID) return show(props.documentID)
    const answer = await native?.writing?.documents(props.projectID)
    if (!answer?.ok) throw new Error(`The documents of the project could not be listed (${answer?.code})`)
    // A newer request may have started during the listing, and its page must not be replaced. An
    // empty project gives no ID, so the page opens without a document.
    if (isNewest()) show(answer.value[0]?.id)
  }

  const show = (id: string | undefined) => view.show(id ? `/?doc=${encodeURIComponent(id)}&embed=1` : "/?embed=1")

  return <view.Viewport onRefresh={() => (shownID ? show(shownID) : attempt(open))} />
}
