// The state of the picker: the path field, its suggestions, and the result of confirming.

import { batch, createComputed, createMemo, createSignal, untrack } from "solid-js"
import type { EntryType } from "#common/records/file.ts"
import { createFolders } from "#renderer/dialogs/directory/dialog/folders.ts"
import { pickerMode } from "#renderer/dialogs/directory/mode.ts"
import {
  canonicalPickerPath,
  cleanPickerInput,
  displayPickerPath,
  joinPickerPath,
  pickerAbsoluteInput,
  pickerFileSearchQuery,
  pickerRelativePath,
  treePathWithin
} from "#renderer/dialogs/directory/path.ts"
import { createDirectorySearch } from "#renderer/dialogs/directory/search.ts"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"

/**
 * The mode also decides the form of the answer: a folder is returned as a full path, a file as a
 * path relative to `start`.
 */
export interface DirectoryPickerInput {
  server: ServerConnection
  title?: string
  /**
   * Only wraps the answer in a list. One path is still picked at a time.
   */
  multiple?: boolean
  /**
   * Without a value the picker is for directories.
   */
  mode?: EntryType
  /** The directory shown first. A picker of files can't leave it. */
  start?: string
  /** Called once with a path, a list of paths if `multiple`, or null if the user cancels. */
  onSelect: (result: string | string[] | null) => void
}

interface Suggestion {
  path: string
  type: EntryType
}

/**
 * `files` limits what the server is asked for, the other two what is shown: folders alone, or
 * folders and files together.
 */
const LIMIT = { folders: 5, mixed: 8, files: 20 }

/**
 * Keeps three things apart: the typed text, the listed folder (`folders.root()`) and the selected
 * entry. Typing changes neither the folder nor the tree. These follow on Enter, on choosing a
 * suggestion, or when the typed folder is confirmed.
 */
export function createPathPicker(props: DirectoryPickerInput) {
  const global = useGlobal()
  const server = createMemo(() => global.ensureServerCtx(props.server))
  // Read once, so a later change of `mode` or `start` doesn't alter what this policy allows.
  const policy = untrack(() => pickerMode(props.mode, props.start))
  const folders = createFolders(() => server().sdk.api, policy)
  const home = () => server().sync.data.path.home
  const startDirectory = () => props.start || home() || server().sync.data.path.directory
  /** The server is unreachable, so it can't even tell where to begin. */
  const isUnreachable = () =>
    !folders.root() && global.servers.health[ServerConnection.key(props.server)]?.healthy === false
  const currentFolder = () => folders.root() || startDirectory()
  const search = createDirectorySearch({
    // A getter, so that a search uses the SDK of the current server even after `props.server` has
    // changed.
    get sdk() {
      return server().sdk
    },
    home,
    base: currentFolder
  })

  const [input, setInput] = createSignal("")
  // Already in the form of the answer, with "" for no selection. Typing and navigating both clear
  // it.
  const [selected, setSelected] = createSignal("")
  const [suggestions, setSuggestions] = createSignal<readonly Suggestion[]>([])
  const [isOpen, setOpen] = createSignal(false)
  const [activeIndex, setActiveIndex] = createSignal(-1)
  const displayPath = (path: string) => displayPickerPath(path, cleanPickerInput(input()), home())
  const toAbsolutePath = (text: string) => pickerAbsoluteInput(cleanPickerInput(text), home(), currentFolder())

  /** The name of the current folder may end with a space, which is dropped from typed text. */
  const typedPath = () => (input() === displayPath(folders.root()) ? folders.root() : toAbsolutePath(input()))

  /** Clears the suggestions, which were found for an earlier text. */
  function setText(text: string) {
    // Batched, so that nothing sees the new text beside old suggestions or an index into them.
    batch(() => {
      setInput(text)
      setSuggestions([])
      setActiveIndex(-1)
    })
  }

  // Does nothing if the policy refuses the path or the path is empty. A folder that can't be
  // listed doesn't throw here: it shows in `folders.status()`.
  async function navigate(path: string) {
    if (!policy.navigation(path)) return
    setText(displayPath(path))
    setSelected("")
    await folders.navigate(path)
  }

  /** Whether the user has typed another folder than the listed one. If the button is pressed, the typed one counts. */
  const hasTypedFolder = () =>
    !policy.includeFiles && !selected() && cleanPickerInput(input()) !== "" && typedPath() !== folders.root()

  // Resolves once the listing has ended, so that `pickedPath` can then tell whether the folder
  // exists.
  async function openTypedFolder() {
    if (hasTypedFolder()) await navigate(typedPath())
  }

  // For directories this is undefined while the folder is loading or has failed. For files just
  // the selection matters.
  const pickedPath = () => policy.result(folders.root(), selected(), folders.status() === "listed")

  async function enterText(text: string) {
    setText(text)
    setSelected("")
    setOpen(true)
    // Remembered because relative text is resolved against the current folder, which may change
    // during the search.
    const root = folders.root()
    if (!cleanPickerInput(text) || toAbsolutePath(text) === root) return
    const found = await suggest(text)
    // Drops a late answer: if "/a" is answered after the user has gone on to "/ab", the text no
    // longer matches.
    if (text === input() && root === folders.root()) setSuggestions(found)
  }

  // With files, at least half of the 8 places are open to folders: 2 files leave 6 for folders,
  // while 20 files leave 4. Places that folders don't fill go to files, so 1 folder and 20 files
  // give 1 and 7.
  async function suggest(text: string): Promise<Suggestion[]> {
    const [paths, files] = await Promise.all([search(text), policy.includeFiles ? findFiles(text) : []])
    const found = paths.filter(policy.navigation).map((path): Suggestion => ({ path, type: "directory" }))
    if (!policy.includeFiles) return found.slice(0, LIMIT.folders)
    // Keeps room for the files, which are what this picker is for.
    return [...found.slice(0, Math.max(LIMIT.mixed / 2, LIMIT.mixed - files.length)), ...files].slice(0, LIMIT.mixed)
  }

  /** Searches only below the base, as no other file can be chosen. */
  async function findFiles(text: string) {
    // With "/p" as start and "/p/a" listed, the text "/p/b/x" lies outside the listed folder and
    // is searched for from "/p".
    const directory = treePathWithin(currentFolder(), toAbsolutePath(text)) ? currentFolder() : startDirectory()
    if (!treePathWithin(props.start, toAbsolutePath(text))) return []
    const query = pickerFileSearchQuery(directory, toAbsolutePath(text), home())
    try {
      const { data } = await server().sdk.api.file.find({
        location: { directory },
        query,
        type: "file",
        limit: LIMIT.files
      })
      // The server answers relative to the searched directory, while a suggestion holds the joined
      // path.
      return data.map(({ path }): Suggestion => ({ path: joinPickerPath(directory, path), type: "file" }))
    } catch (error) {
      // Rejecting would also lose the folders found, as `suggest` awaits both searches together.
      console.debug("Files could not be searched", error)
      return []
    }
  }

  // A folder is opened, whereas a file is just selected and leaves the listed folder as it is.
  function choose({ path, type }: Suggestion) {
    if (type === "directory") return void navigate(path)
    setText(displayPath(path))
    setSelected(pickerRelativePath(props.start, path) ?? "")
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return
    const shownSuggestions = isOpen() ? suggestions() : []
    const highlighted = shownSuggestions[activeIndex()]
    // Counts the suggestions of a closed list too, so the arrow key that reopens it also
    // highlights one.
    const count = suggestions().length
    const completion = highlighted ?? shownSuggestions[0]
    if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      setOpen(true)
      // Wraps around, and -1 means no highlight. With 3 suggestions, Down goes from -1 to 0 and
      // from 2 to 0, Up from -1 or 0 to 2.
      if (count > 0) setActiveIndex((at) => (event.key === "ArrowDown" ? (at + 1) % count : (at < 1 ? count : at) - 1))
    } else if (event.key === "Enter") {
      const path = typedPath()
      // Without a highlight, a suggestion equal to the typed path tells whether it is a file. Any
      // other text is opened as a folder.
      choose(
        highlighted ?? shownSuggestions.find((suggestion) => suggestion.path === path) ?? { path, type: "directory" }
      )
    } else if (event.key === "Tab" && !event.shiftKey && completion) {
      // A folder is completed in the text alone, with one slash at its end, and its contents are
      // searched next. The tree stays until Enter.
      if (completion.type === "file") choose(completion)
      else void enterText(displayPath(completion.path).replace(/\/?$/, "/"))
    } else return
    // Reached by handled keys only. Tab without a completion has returned above and still moves
    // the focus.
    event.preventDefault()
  }

  // Waits until a start directory is known, which may take data from the server, and stops once a
  // root is set. `untrack` keeps what `navigate` reads, such as the text, from running this again.
  createComputed(
    () => !folders.root() && startDirectory() && untrack(() => void navigate(canonicalPickerPath(startDirectory())))
  )

  return {
    policy,
    folders,
    isUnreachable,
    home,
    input,
    selected,
    activeIndex,
    // Closing hides the suggestions but keeps them, so an arrow key can bring them back.
    suggestions: () => (isOpen() ? suggestions() : []),
    closeSuggestions: () => void setOpen(false),
    displayPath,
    enterText,
    navigate,
    openTypedFolder,
    choose,
    onKeyDown,
    // A row of the wrong kind, such as a folder in a file picker, clears the selection.
    select: (treePath: string) => void setSelected(policy.selection(folders.root(), treePath) ?? ""),
    // A typed folder enables the button before it is known to exist. Confirming lists it first and
    // then asks for `result`.
    canConfirm: () => hasTypedFolder() || pickedPath() !== undefined,
    result: pickedPath
  }
}
