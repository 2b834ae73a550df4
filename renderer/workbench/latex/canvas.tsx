// Connects a LaTeX project's tab with the shell.

import { createEffect, on, onMount, Show } from "solid-js"
import type { QuorvelApi } from "#common/bridge/bridge.ts"
import { LatexManuscriptReviewWindow } from "#renderer/documents/review/latex.tsx"
import { LatexCanvasContent } from "#renderer/latex/canvas/canvas.tsx"
import { useLatexReviewCoordinator } from "#renderer/latex/review/coordinator.ts"
import { LatexRecovery } from "#renderer/latex/source/recovery.tsx"
import type { ManuscriptReviewWindowProps } from "#renderer/latex/toolbar/toolbar.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { SessionDocumentRegistry } from "#renderer/session/documents/registry.ts"
import type { LatexCanvasProps } from "#renderer/workbench/bodies.ts"
import { DesktopNeeded } from "#renderer/workbench/frame/panel/panel-notices.tsx"
import { scopeIdentity } from "#renderer/workbench/scope-key.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"

/**
 * `keyed` hands the bridge over as a plain value, so ProjectCanvas is only created with a bridge
 * and can use `props.bridge` without checks.
 */
export default function LatexCanvas(props: LatexCanvasProps) {
  const { quorvel } = usePlatform()
  return (
    <Show when={quorvel} keyed fallback={<DesktopNeeded />}>
      {(bridge) => <ProjectCanvas {...props} bridge={bridge} />}
    </Show>
  )
}

function ProjectCanvas(props: LatexCanvasProps & { bridge: QuorvelApi }) {
  const { state } = useShell()
  const { webProducts } = usePlatform()
  const reviews = useLatexReviewCoordinator()

  // A tool's result links a project to the conversation without its title, and increases the revision.
  const nameInConversations = () =>
    SessionDocumentRegistry.updateSessionDocument(props.projectID, { title: props.projectTitle })
  // Runs at creation and again when either value changes. The callback given to `on` is untracked,
  // so the revision must be listed here: otherwise a new revision under an unchanged title would
  // not write the title again.
  createEffect(on([() => props.projectTitle, () => props.revision], nameInConversations))

  // Background tabs load their project when they are shown, but need its title at once.
  async function nameTab() {
    // A rejected call is logged, and the check of `ok` below also skips a refused answer. In both
    // cases the tab just keeps the title it has.
    const answer = await props.bridge.latex
      .project(props.projectID)
      .catch(logFailure("read the title of a LaTeX project"))
    // The title is checked a second time because it can arrive while the request is under way. A
    // title that is already there is not overwritten.
    if (answer?.ok && !props.projectTitle) props.onWorkspaceState({ title: answer.value.title })
  }
  // The chain stops at the first truthy value, so only a tab that is in the background and has no
  // title sends the request. It is evaluated once per mount: a title that disappears later is not
  // read again.
  onMount(() => props.active || props.projectTitle || void nameTab())

  // Handed to the canvas as a component, so the project and the account come from here and the
  // toolbar supplies only the window's own props. If `webProducts` is falsy, `bridge` receives
  // that falsy value instead of the review bridge. Without an account nothing is rendered.
  const ManuscriptReview = (window: ManuscriptReviewWindowProps) => (
    <Show when={state.account}>
      {(account) => (
        <LatexManuscriptReviewWindow
          {...window}
          bridge={webProducts && props.bridge.review}
          account={account()}
          projectID={props.projectID}
        />
      )}
    </Show>
  )

  return (
    // `keyed` removes all data of the previous account.
    <Show when={accountKey(state)} keyed>
      {(_) => (
        <LatexRecovery {...props}>
          <LatexCanvasContent
            {...props}
            accountID={state.account?.userID}
            backend={state.account?.backend}
            sessionID={scopeIdentity(props.selectionScope ?? "")?.sessionID}
            reviewing={reviews.locked(props.projectID)}
            manuscriptReview={ManuscriptReview}
          />
        </LatexRecovery>
      )}
    </Show>
  )
}
