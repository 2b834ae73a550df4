// The files of the open directory: their contents, the tree, the search, and the lines that the user has selected.

import { createMemo, on } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { onWindowReturn } from "#renderer/kit/window-return.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { type SessionLocation, useSessionState } from "#renderer/state/directory/session-cache.ts"
import { pageContentBudget } from "#renderer/state/file/budget.ts"
import { createFileContents } from "#renderer/state/file/contents.ts"
import { createPathHelpers, type PathHelpers } from "#renderer/state/file/path.ts"
import { equalSelectedLines, normalizeSelectedLines, type SelectedLineRange } from "#renderer/state/file/selection.ts"
import { createFileTreeStore } from "#renderer/state/file/tree.ts"
import { legacyKey } from "#renderer/state/layout/session/prune.ts"
import { type DirectorySDK, useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { useSync } from "#renderer/sync/sync.ts"

export const { provider: FileProvider, use: useFile } = createSimpleContext({
  name: "File",
  init: createFile,
  gate: false
})

interface SearchOptions {
  limit?: number | undefined
  signal?: AbortSignal | undefined
}

/**
 * Joins two lifetimes: contents and tree belong to a directory, the selected lines to a session.
 * Contents and selections are looked up by normalized path, so "./a.md" and "a.md" mean the same
 * entry.
 */
function createFile() {
  const sdk = useSDK()
  const sync = useSync()
  // Takes the directory as a function, so the helpers follow when it changes.
  const paths = createPathHelpers(() => sdk().directory)
  const { normalize } = paths
  const isWorking = (sessionID: string) => sync().data.session_working(sessionID)
  // on() tracks only the SDK, so signals read while the files are created don't cause them to be
  // created again. When the SDK changes, the memo first cleans up what it created before, which
  // releases the old contents from the shared budget and makes late responses have no effect.
  const files = createMemo(on(sdk, (sdk) => createDirectoryFiles(sdk, paths, isWorking)))
  const view = useSessionState(createViewSession)

  // Asks the memo on each call, so a method that a component has kept still reaches the tree of
  // the current directory.
  const tree = () => files().tree
  const toggle = (path: string) => (tree().dirState(path)?.expanded ? tree().collapseDir(path) : tree().expandDir(path))

  // Rejects if the request fails, which suggest turns into an empty list and searchFiles passes on
  // to its caller.
  async function search(query: string, type: "file" | undefined, { limit, signal }: SearchOptions = {}) {
    const { data } = await sdk().api.file.find({ query, type, limit }, signal && { signal })
    return data.map((entry) => normalize(entry.path))
  }

  /** Used for suggestions while typing. Returns an empty list if the request fails. */
  const suggest = async (query: string) => (await search(query, undefined).catch(logFailure("search for files"))) ?? []

  return {
    ...paths,
    // Concerns only the stored selections, not the contents or the tree.
    ready: () => view().ready(),
    get: (path: string) => files().contents.get(normalize(path)),
    /** Never rejects. An error is shown as a toast, and stored as the file's `error`. */
    load: (path: string, options?: { force?: boolean }) => files().contents.load(normalize(path), options?.force),
    selectedLines: (path: string) => view().selectedLines(normalize(path)),
    setSelectedLines: (path: string, range: SelectedLineRange | null | undefined) =>
      view().setSelectedLines(normalize(path), range),
    tree: {
      list: (path: string, options?: { force?: boolean }) => tree().listDir(path, options),
      refresh: (path: string) => tree().listDir(path, { force: true }),
      state: (path: string) => tree().dirState(path),
      children: (path: string) => tree().children(path),
      expand: (path: string, behaviour?: { list?: boolean }) => tree().expandDir(path, behaviour),
      collapse: (path: string) => tree().collapseDir(path),
      toggle
    },
    searchFiles: (query: string, options?: SearchOptions) => search(query, "file", options),
    searchFilesAndDirectories: suggest
  }
}

/** Created for each directory, so that files of one can't appear in another. */
function createDirectoryFiles(sdk: DirectorySDK, paths: PathHelpers, isWorking: (sessionID: string) => boolean) {
  const { t } = useLanguage()
  // Shared by the contents and the tree, which differ only in the title. The title is translated
  // when a failure occurs, not when the directory is opened.
  const failureHandlers = (title: "toast.file.loadFailed.title" | "toast.file.listFailed.title") => ({
    describe: (error: unknown) => formatServerError(error, t),
    onError: (description: string) => void showToast({ variant: "error", title: t(title), description })
  })
  // Uses the budget of the whole page, so files loaded here can evict contents that another
  // directory has cached.
  const contents = createFileContents({
    read: async (path) => (await sdk.client.file.read({ path })).data,
    budget: pageContentBudget,
    ...failureHandlers("toast.file.loadFailed.title")
  })
  const tree = createFileTreeStore({
    list: async (path) => (await sdk.client.file.list({ path })).data,
    normalizeDir: paths.normalizeDir,
    ...failureHandlers("toast.file.listFailed.title")
  })

  // Files go through normalizeDir as well. It differs from normalize only in removing slashes at
  // the end, so a folder reported as "docs/" becomes "docs".
  sdk.event.on("file.watcher.updated", ({ properties }) =>
    invalidateFromWatcher(properties, {
      normalize: paths.normalizeDir,
      refreshFile: contents.refresh,
      isDirLoaded: tree.isListed,
      refreshDir: (path) => void tree.listDir(path, { force: true })
    })
  )

  // Files in use are read again, while the other cached ones are dropped until they are loaded the
  // next time.
  function refreshAll() {
    contents.refreshAll()
    tree.refreshAll()
  }

  // The server watches only Git repositories. In other folders, these events show that a command or an undo may have
  // changed files. "session.diff" during an answer is ignored, because "session.idle" follows.
  sdk.event.on("session.diff", ({ properties }) => isWorking(properties.sessionID) || refreshAll())
  sdk.event.on("session.idle", refreshAll)
  listenTo("quorvel:terminal-rest", refreshAll)

  // Events for changes during a lost connection are never sent.
  const server = useServerSDK()()
  server.event.listen(({ details }) => details.type === "server.connected" && refreshAll())

  // Without an open stream the refresh is left to "server.connected", which follows once the
  // connection is back.
  onWindowReturn(() => server.streamStatus() === "open" && refreshAll())

  return { contents, tree }
}

/**
 * Counts the files of one session. Beyond this number, the entries that come first are deleted.
 */
const MAX_VIEW_FILES = 500

/** Stores the selected lines of each file, for one session. */
function createViewSession({ scope, directory, sessionID }: SessionLocation) {
  const legacy = [legacyKey(base64Encode(directory), "file", sessionID)]
  const [stored, update, ready] = persisted<{ file: Record<string, { selectedLines?: SelectedLineRange | null }> }>(
    Persist.serverScoped(scope, directory, sessionID, "file-view", legacy),
    { file: {} }
  )

  // No selection is stored as null. The range is normalized before the comparison, so nothing is
  // written if the normalized lines are the same.
  function setSelectedLines(path: string, range: SelectedLineRange | null | undefined) {
    const selectedLines = range ? normalizeSelectedLines(range) : null
    if (equalSelectedLines(stored.file[path]?.selectedLines, selectedLines)) return
    update(({ file }) => {
      file[path] = { selectedLines }
      // The file just written isn't a candidate. With 501 others, slice(0, -499) returns the first
      // two, which leaves 499 others and this file, 500 together. With 499 others or fewer it
      // returns nothing. Object keys keep their insertion order, except that names like "12" come
      // first.
      const others = Object.keys(file).filter((other) => other !== path)
      for (const oldest of others.slice(0, 1 - MAX_VIEW_FILES)) delete file[oldest]
    })
  }

  return { ready, selectedLines: (path: string) => stored.file[path]?.selectedLines, setSelectedLines }
}

interface WatchedFiles {
  normalize: (path: string) => string
  refreshFile: (path: string) => void
  isDirLoaded: (path: string) => boolean
  refreshDir: (path: string) => void
}

/** Reads a changed file and its folder again, if they were loaded before. */
function invalidateFromWatcher(change: { file: string; event: string }, files: WatchedFiles) {
  // An empty path is the project folder itself. The pattern needs a separator after ".git", so
  // ".git/index" is ignored but ".gitignore" is not.
  const path = files.normalize(change.file)
  if (!path || /^\.git[/\\]/.test(path)) return
  files.refreshFile(path)

  // An event other than "change" affects the listing of the parent folder: "docs/a.md" gives
  // "docs", and "a.md" gives "", the top folder. With "change" the path itself is taken, so a
  // listing is read again only if the path is a listed folder.
  const directory = change.event === "change" ? path : path.replace(/[/\\]?[^/\\]*$/, "")
  if (files.isDirLoaded(directory)) files.refreshDir(directory)
}
