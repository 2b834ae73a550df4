// Loads a conversation's folder and its files through the bridge.

import { type Accessor, createComputed, createSignal, on } from "solid-js"
import type { ListedFile } from "#common/records/file.ts"
import type { ArtifactContent } from "#renderer/content/artifact/artifact-content.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { FolderFiles } from "#renderer/platform/event/session.ts"
import { reconcileFiles } from "#renderer/workbench/files/list/arrange.ts"

/** Belongs to one directory, so answers for another one can't arrive here. A reload keeps the previous listing. */
export function createFolder(bridge: FolderFiles, directory: string) {
  const [listing, setListing] = createSignal<{ files: readonly ListedFile[]; managed: boolean }>()
  const [failed, setFailed] = createSignal(false)
  let [isReading, isStale] = [false, false]

  /** Calls during a request trigger one more request after it. */
  async function refresh() {
    isStale = true
    if (isReading) return
    isReading = true
    while (isStale) {
      isStale = false
      await list()
    }
    isReading = false
  }

  async function list() {
    try {
      const [files, { managed }] = await Promise.all([bridge.files(directory), bridge.inspect(directory)])
      setListing((known) => ({ files: reconcileFiles(known?.files, files), managed }))
      setFailed(false)
    } catch (error) {
      console.warn(`Could not list ${directory}`, error)
      setFailed(true)
    }
  }

  const { reveal } = bridge
  return {
    listing,
    failed,
    refresh,
    read: (path: string) => bridge.read(directory, path),
    save: (path: string) => bridge.save(directory, path),
    reveal: reveal && ((path?: string) => reveal(directory, path))
  }
}

/** Loads whenever `wanted` changes to a truthy value. The old content stays until the latest request is answered. */
export function createFileContent(read: () => Promise<ArtifactContent> | undefined, wanted: Accessor<unknown>) {
  const [result, setResult] = createSignal<{ content?: ArtifactContent; failed?: true }>({})
  const freshness = createFreshness()
  createComputed(
    on(wanted, (isWanted) => {
      const isCurrent = freshness.supersede()
      if (!isWanted) return
      read()?.then(
        (content) => isCurrent() && setResult({ content }),
        (error: unknown) => {
          console.warn("Could not read a file of the conversation", error)
          if (isCurrent()) setResult({ failed: true })
        }
      )
    })
  )
  return result
}
