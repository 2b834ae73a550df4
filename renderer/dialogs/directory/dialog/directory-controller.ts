// The state of the picker: the path field, its suggestions, and the result of confirming.

import { batch, createComputed, createMemo, createSignal, untrack } from "solid-js"
import type { EntryType } from "#common/file.ts"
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

export interface DirectoryPickerInput {
  server: ServerConnection
  title?: string
  multiple?: boolean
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

const LIMIT = { folders: 5, mixed: 8, files: 20 }

export function createPathPicker(props: DirectoryPickerInput) {
  const global = useGlobal()
  const server = createMemo(() => global.ensureServerCtx(props.server))
  const policy = untrack(() => pickerMode(props.mode, props.start))
  const folders = createFolders(() => server().sdk.api, policy)
  const home = () => server().sync.data.path.home
  const start = () => props.start || home() || server().sync.data.path.directory
  /** The server is unreachable, so it can't even tell where to begin. */
  const isUnreachable = () =>
    !folders.root() && global.servers.health[ServerConnection.key(props.server)]?.healthy === false
  const current = () => folders.root() || start()
  const search = createDirectorySearch({
    get sdk() {
      return server().sdk
    },
    home,
    base: current
  })

  const [input, setInput] = createSignal("")
  const [selected, setSelected] = createSignal("")
  const [suggestions, setSuggestions] = createSignal<readonly Suggestion[]>([])
  const [isOpen, setOpen] = createSignal(false)
  const [active, setActive] = createSignal(-1)
  const display = (path: string) => displayPickerPath(path, cleanPickerInput(input()), home())
  const absolute = (text: string) => pickerAbsoluteInput(cleanPickerInput(text), home(), current())

  /** The name of the current folder may end with a space, which is dropped from typed text. */
  const typedPath = () => (input() === display(folders.root()) ? folders.root() : absolute(input()))

  /** Clears the suggestions, which were found for an earlier text. */
  function setText(text: string) {
    batch(() => {
      setInput(text)
      setSuggestions([])
      setActive(-1)
    })
  }

  async function navigate(path: string) {
    if (!policy.navigation(path)) return
    setText(display(path))
    setSelected("")
    await folders.navigate(path)
  }

  /** Whether the user has typed another folder than the listed one. If the button is pressed, the typed one counts. */
  const isTyped = () =>
    !policy.includeFiles && !selected() && cleanPickerInput(input()) !== "" && typedPath() !== folders.root()

  async function openTypedFolder() {
    if (isTyped()) await navigate(typedPath())
  }

  const picked = () => policy.result(folders.root(), selected(), folders.status() === "listed")

  async function type(text: string) {
    setText(text)
    setSelected("")
    setOpen(true)
    const root = folders.root()
    if (!cleanPickerInput(text) || absolute(text) === root) return
    const found = await suggest(text)
    if (text === input() && root === folders.root()) setSuggestions(found)
  }

  async function suggest(text: string): Promise<Suggestion[]> {
    const [paths, files] = await Promise.all([search(text), policy.includeFiles ? findFiles(text) : []])
    const found = paths.filter(policy.navigation).map((path): Suggestion => ({ path, type: "directory" }))
    if (!policy.includeFiles) return found.slice(0, LIMIT.folders)
    // Keeps room for the files, which are what this picker is for.
    return [...found.slice(0, Math.max(LIMIT.mixed / 2, LIMIT.mixed - files.length)), ...files].slice(0, LIMIT.mixed)
  }

  /** Searches only below the base, as no other file can be chosen. */
  async function findFiles(text: string) {
    const directory = treePathWithin(current(), absolute(text)) ? current() : start()
    if (!treePathWithin(props.start, absolute(text))) return []
    const query = pickerFileSearchQuery(directory, absolute(text), home())
    try {
      const { data } = await server().sdk.api.file.find({
        location: { directory },
        query,
        type: "file",
        limit: LIMIT.files
      })
      return data.map(({ path }): Suggestion => ({ path: joinPickerPath(directory, path), type: "file" }))
    } catch (error) {
      console.debug("Files could not be searched", error)
      return []
    }
  }

  function choose({ path, type }: Suggestion) {
    if (type === "directory") return void navigate(path)
    setText(display(path))
    setSelected(pickerRelativePath(props.start, path) ?? "")
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return
    const offered = isOpen() ? suggestions() : []
    const marked = offered[active()]
    const count = suggestions().length
    const completion = marked ?? offered[0]
    if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      setOpen(true)
      if (count > 0) setActive((at) => (event.key === "ArrowDown" ? (at + 1) % count : (at < 1 ? count : at) - 1))
    } else if (event.key === "Enter") {
      const path = typedPath()
      choose(marked ?? offered.find((suggestion) => suggestion.path === path) ?? { path, type: "directory" })
    } else if (event.key === "Tab" && !event.shiftKey && completion) {
      if (completion.type === "file") choose(completion)
      else void type(display(completion.path).replace(/\/?$/, "/"))
    } else return
    event.preventDefault()
  }

  createComputed(() => !folders.root() && start() && untrack(() => void navigate(canonicalPickerPath(start()))))

  return {
    policy,
    folders,
    isUnreachable,
    home,
    input,
    selected,
    active,
    suggestions: () => (isOpen() ? suggestions() : []),
    closeSuggestions: () => void setOpen(false),
    display,
    type,
    navigate,
    openTypedFolder,
    choose,
    onKeyDown,
    select: (treePath: string) => void setSelected(policy.selection(folders.root(), treePath) ?? ""),
    canConfirm: () => isTyped() || picked() !== undefined,
    result: picked
  }
}
