// Connects a LaTeX tab with the review of its project.

import { createEffect, onCleanup, untrack } from "solid-js"
import type { AccountScope } from "#common/bridge/account.ts"
import type { LatexFile } from "#common/latex/records.ts"
import { latexReviewVersion } from "#common/latex/version.ts"
import { UNAVAILABLE } from "#renderer/documents/bridge.ts"
import { useManuscriptReviews } from "#renderer/documents/review/registry.tsx"
import type { LatexReviewBridge, ManuscriptReviewSource } from "#renderer/documents/review/source.ts"
import type { ManuscriptReviewWindowProps } from "#renderer/latex/toolbar/toolbar.tsx"

interface Props extends ManuscriptReviewWindowProps {
  /** Undefined without a cloud. */
  bridge: LatexReviewBridge | undefined
  account: AccountScope
  /**
   * With the account's backend and user it forms the source's identity, by which tabs of one
   * project find the same review.
   */
  projectID: string
}

/** Renders nothing: a project has only one review window for all its tabs. `open` requests it and is then reset. */
export function LatexManuscriptReviewWindow(props: Props) {
  const reviews = useManuscriptReviews()
  // Each tab registers a source of its own, and withdraws it when it is disposed of.
  const source = createLatexReviewSource(props)
  onCleanup(reviews.register(source))
  createEffect(() => {
    // A request made while the tab is inactive isn't reset: `open` stays set, and the effect runs
    // again once the tab becomes active.
    if (!props.open || !props.active) return
    // Only `open` and `active` may trigger the effect, not what the calls below happen to read.
    untrack(() => {
      void reviews.open(source)
      props.onOpenChange(false)
    })
  })
  return null
}

function createLatexReviewSource(props: Props): ManuscriptReviewSource {
  // Fixed for the source's life, as its identity is built from them. `active` and `locked` change,
  // so they are read from `props` at each call.
  const { controller, bridge, account, projectID } = untrack(() => ({ ...props }))
  const { state, compilation } = controller

  return {
    document: { module: "latex", targetID: projectID },
    identity: JSON.stringify([account.backend, account.userID, projectID]),
    supported: bridge !== undefined,
    title: () => state.project?.title || "LaTeX",
    active: () => props.active,
    sourceVersion: () => latexReviewVersion(state.path, state.version),

    isChangedSince(sourceVersion) {
      // The open file's version is the editor's, which can be newer than the one in the list.
      const versionOf = ({ path, version = 0 }: LatexFile) => (path === state.path ? state.version : version)
      // Searches all files, so opening another file doesn't make the review outdated. If the open
      // file was reviewed at version 5 and the editor is at 6, nothing matches 5 any more.
      const isStored = state.files.some((file) => latexReviewVersion(file.path, versionOf(file)) === sourceVersion)
      // During loading the list may be incomplete, so a missing version proves nothing yet.
      return controller.dirty() || (!state.loading && !isStored)
    },

    async prepare() {
      // Checked again after saving, because the tab can be locked or the file closed during the
      // wait.
      const isBlocked = () => props.locked || !controller.writable() || !state.path
      return !isBlocked() && (await controller.ensureSaved()) && !isBlocked()
    },

    pause() {
      // The task given to the compiler lasts until the returned function is called, so the caller
      // must call it in every outcome.
      const { promise, resolve } = Promise.withResolvers<void>()
      void compilation.runBetweenCompiles(() => promise)
      return resolve
    },

    restore: async () => (await bridge?.latexRecord(projectID, account.userID)) ?? UNAVAILABLE,
    // Path and version are read at the call, so the request names the file as it is then.
    start: async (goal, requestID) =>
      (await bridge?.fromLatex({
        projectID,
        accountID: account.userID,
        path: state.path,
        expectedVersion: state.version,
        goal,
        requestID,
        confirmed: true
      })) ?? UNAVAILABLE
  }
}
