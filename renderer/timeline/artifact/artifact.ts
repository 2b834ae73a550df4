// The state of one previewed file: its content, and what the user has chosen for it.

import { type Accessor, createEffect, createMemo, on, untrack } from "solid-js"
import { createState } from "#renderer/kit/state.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { getArtifactKind, isBinaryDocument } from "#renderer/timeline/artifact/kind.ts"
import { inlineFileContent } from "#renderer/timeline/artifact/read-content.ts"
import type { FileAccess } from "#renderer/timeline/part/props.ts"

export interface ArtifactSource extends FileAccess {
  filePath: string
  /** The content that the tool call has reported. */
  content: string | undefined
  source: "read" | "write" | "edit"
  revision: string
}

/** The user's choices on a card. They are kept when the card shows a later call for the same file. */
export interface CardView {
  tab?: "preview" | "code"
  /** Whether the user has expanded the file when the agent had only read it. */
  expanded?: boolean
}

export interface ArtifactView {
  /** How often the user has refreshed the preview. After a refresh, the file is read from disk. */
  refreshes?: number
  /** Set if loading has failed. The file is then loaded only on a refresh, because each attempt shows an error. */
  unreadable?: boolean
  /** Whether the user has allowed the page to run its scripts. Reset by a refresh, which may load another page. */
  mayRun?: boolean
  /** The sites that the user has allowed the page to contact. Also reset by a refresh. */
  sites?: readonly string[]
}

export type ArtifactViews = ReturnType<typeof createViewStates<ArtifactView>>
export type Artifact = ReturnType<typeof createArtifact>

/** Keeps the state of each card or call while its row is scrolled out of view. */
export function createViewStates<View extends object>() {
  const [views, update] = createState<Record<string, Partial<View>>>({})
  return {
    of: (key: string): Partial<View> => views[key] ?? {},
    change: (key: string, change: Partial<View>) => update((draft) => (draft[key] = { ...draft[key], ...change }))
  }
}

/** Loads the file only while its preview or source is `shown`, and only if the tool call doesn't contain it. */
export function createArtifact(props: ArtifactSource, views: ArtifactViews, shown: Accessor<boolean>) {
  const isDesktop = usePlatform().platform === "desktop"
  const view = () => views.of(props.revision)
  const kind = createMemo(() => getArtifactKind(props.filePath))
  const reportedContent = createMemo(() => inlineFileContent(props.filePath, props.content))
  const cachedContent = () => props.getFileContent?.(props.filePath)
  const content = createMemo(() =>
    view().refreshes ? (cachedContent() ?? reportedContent()) : (reportedContent() ?? cachedContent())
  )
  const hasViewer = () => Boolean(props.filePresentation) || !isBinaryDocument(props.filePath)
  const mustLoad = createMemo(
    () => shown() && hasViewer() && !content() && !view().unreadable && Boolean(props.loadFile)
  )

  async function load(force: boolean) {
    const { filePath, revision, loadFile, getFileContent } = props
    await loadFile?.(filePath, { force })
    const refreshes = (views.of(revision).refreshes ?? 0) + Number(force)
    views.change(revision, { refreshes, mayRun: false, sites: [], unreadable: !getFileContent?.(filePath) })
  }

  createEffect(on([mustLoad, () => props.revision], () => untrack(mustLoad) && void load(false)))

  return {
    source: props,
    view,
    kind,
    content,
    loading: mustLoad,
    available: () => hasViewer() && content() !== undefined,
    canRefresh: () => hasViewer() && kind() !== "presentation" && kind() !== "image",
    refresh: () => void load(true),
    sites: () => view().sites ?? [],
    allowSites: (sites: readonly string[]) =>
      views.change(props.revision, { sites: [...(view().sites ?? []), ...sites] }),
    /**
     * The desktop app blocks the page's network access itself. In other browsers, content policies leave gaps, so the
     * user decides.
     */
    mayRun: () => isDesktop || view().mayRun,
    run: () => views.change(props.revision, { mayRun: true })
  }
}
