// Loads the editor's chunk once. Browsers cache a failed import, so each retry uses a new URL.

import type * as EditorModule from "#renderer/latex/editor/source-editor.tsx"

const FAILED_IMPORT = /^Failed to fetch dynamically imported module:\s*(\S+)/
const EDITOR_CHUNK = /\/source-editor(-[\w-]+)?\.(js|mjs|tsx)$/

export const loadLatexEditor = createEditorLoader<typeof EditorModule>((address) =>
  address ? import(/* @vite-ignore */ address) : import("#renderer/latex/editor/source-editor.tsx")
)

export function createEditorLoader<Module>(load: (retryAddress?: string) => Promise<Module>) {
  let loading: Promise<Module> | undefined
  let retryAddress: URL | undefined
  let retries = 0

  function attempt() {
    retryAddress?.searchParams.set("qv_retry", String(++retries))
    return load(retryAddress?.href).catch((error: unknown) => {
      loading = undefined
      retryAddress = failedChunkAddress(error) ?? retryAddress
      throw error
    })
  }

  return () => (loading ??= attempt())
}

/** Accepts only the URL of our own chunk, because it is taken from an error message. */
function failedChunkAddress(error: unknown) {
  const failedAddress = error instanceof Error ? FAILED_IMPORT.exec(error.message)?.[1] : undefined
  const address = URL.parse(failedAddress ?? "")
  const ownAddress = new URL(import.meta.url)
  const isOurs =
    address?.protocol === ownAddress.protocol && address.host === ownAddress.host && EDITOR_CHUNK.test(address.pathname)
  return isOurs ? address : undefined
}
