// One previewed file: what there is to show of it, and what the user has done with it.

import { type Accessor, createEffect, createMemo, on, untrack } from "solid-js"
import { createState } from "#renderer/kit/state.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { getArtifactKind, isBinaryDocument } from "#renderer/timeline/artifact/kind.ts"
import { inlineFileContent } from "#renderer/timeline/artifact/read-content.ts"
import type { FileAccess } from "#renderer/timeline/part/props.ts"

export interface ArtifactSource extends FileAccess {
  filePath: string
  /** As the call has reported it. */
  content: string | undefined
  source: "read" | "write" | "edit"
  revision: string
}

/** What the user has chosen on a card. It stays when a later call on the same file takes the card over. */
export interface CardView {
  tab?: "preview" | "code"
  expanded?: boolean
}

export interface ArtifactView {
  /** After a refresh the file is shown as it is on disk. */
  refreshes?: number
  /** Not asked for again until a refresh: each attempt would show its error anew. */
  unreadable?: boolean
  /** The user has let the page run, or reach the network. A refresh may bring another page, and takes that back. */
  allowed?: "run" | "online"
}

export type ArtifactViews = ReturnType<typeof createViews<ArtifactView>>
export type Artifact = ReturnType<typeof createArtifact>

/** By card or by call, so that they outlive a card whose row scrolls out of the list. */
export function createViews<View extends object>() {
  const [views, update] = createState<Record<string, Partial<View>>>({})
  return {
    of: (key: string): Partial<View> => views[key] ?? {},
    change: (key: string, change: Partial<View>) => update((draft) => (draft[key] = { ...draft[key], ...change }))
  }
}

/** The file is loaded only while its preview or its source is `shown`, and only when the call has not brought it. */
export function createArtifact(props: ArtifactSource, views: ArtifactViews, shown: Accessor<boolean>) {
  const isDesktop = usePlatform().platform === "desktop"
  const view = () => views.of(props.revision)
  const kind = createMemo(() => getArtifactKind(props.filePath))
  const reported = createMemo(() => inlineFileContent(props.filePath, props.content))
  const cached = () => props.getFileContent?.(props.filePath)
  const content = createMemo(() => (view().refreshes ? (cached() ?? reported()) : (reported() ?? cached())))
  const hasViewer = () => Boolean(props.filePresentation) || !isBinaryDocument(props.filePath)
  const missing = createMemo(
    () => shown() && hasViewer() && !content() && !view().unreadable && Boolean(props.loadFile)
  )

  async function load(force: boolean) {
    const { filePath, revision, loadFile, getFileContent } = props
    await loadFile?.(filePath, { force })
    const refreshes = (views.of(revision).refreshes ?? 0) + Number(force)
    views.change(revision, { refreshes, allowed: undefined, unreadable: !getFileContent?.(filePath) })
  }

  createEffect(on([missing, () => props.revision], () => untrack(missing) && void load(false)))

  return {
    source: props,
    view,
    kind,
    content,
    loading: missing,
    available: () => hasViewer() && content() !== undefined,
    canRefresh: () => hasViewer() && kind() !== "presentation" && kind() !== "image",
    refresh: () => void load(true),
    isOnline: () => view().allowed === "online",
    /** The desktop's browser keeps a page from the network. Another may let a script through that content policies don't cover. */
    mayRun: () => isDesktop || view().allowed !== undefined,
    allow: (allowed: "run" | "online") => views.change(props.revision, { allowed })
  }
}
