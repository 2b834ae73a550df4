// The one record behind a LaTeX tab.

import type { LatexFile, LatexProject } from "#common/latex/records.ts"
import { createState, overwrite } from "#renderer/kit/state.ts"
import type { TrashRow } from "#renderer/latex/source/actions/trash.ts"
import type { StoredText } from "#renderer/latex/source/file/record.ts"
import type { SessionStatus } from "#renderer/latex/source/shared/session.ts"

export type LatexMode = "source" | "split" | "preview"

/** Where the user is in a project. */
export interface LatexPlace {
  path: string
  mode: LatexMode
}

export interface LatexState {
  /** Empty until the tab is first shown. */
  projectID: string
  project: LatexProject | undefined
  files: LatexFile[]

  /** The open file. Empty when there is none. */
  path: string
  content: string
  /** The text last known to be stored. */
  saved: string
  /** 0 until a file is loaded. */
  version: number
  asset: { url: string; image: boolean } | undefined
  /** What is stored, where it disagrees with `content` and the user has to decide. */
  conflict: StoredText | undefined
  conflictOpen: boolean
  syncStatus: SessionStatus | "idle"
  /** An input method is composing in the editor. */
  composing: boolean

  loading: boolean
  /** A save or a file action is under way. */
  saving: boolean
  /** Shown above the panes. */
  error: string
  mode: LatexMode

  /** The object URL of the newest PDF, and the job that made it. */
  pdf: string
  pdfJob: string
  pdfPage: number | undefined
  /** The running compile job; "starting" while it is submitted. */
  job: string
  log: string

  createOpen: boolean
  newPath: string
  renameOpen: boolean
  renamePath: string
  /** The file whose deletion waits for confirmation. */
  deletePath: string
  trash: TrashRow[]
  trashOpen: boolean
  trashMore: boolean
}

export const NO_FILE = {
  path: "",
  content: "",
  saved: "",
  version: 0,
  asset: undefined,
  conflict: undefined,
  conflictOpen: false,
  syncStatus: "idle",
  composing: false,
  renameOpen: false,
  renamePath: ""
} satisfies Partial<LatexState>

export function createLatexStore(mode: LatexMode = "source") {
  const [state, update] = createState<LatexState>({
    ...NO_FILE,
    projectID: "",
    project: undefined,
    files: [],
    loading: false,
    saving: false,
    error: "",
    mode,
    pdf: "",
    pdfJob: "",
    pdfPage: undefined,
    job: "",
    log: "",
    createOpen: false,
    newPath: "",
    deletePath: "",
    trash: [],
    trashOpen: false,
    trashMore: false
  })
  /** Replaces the given members, all in one change. */
  const setState = (change: Partial<LatexState>) => update((draft) => Object.assign(draft, change))
  let writers = 0

  return {
    state,
    setState,
    /** In place: the list is read again after every pause in typing, and mostly only a version differs. */
    setFiles: (files: LatexFile[]) => update((draft) => overwrite(draft.files, files)),
    /** The role alone: saves must still work while a deletion or a review has locked the project. */
    writable: () => state.project !== undefined && state.project.myRole !== "viewer",
    hasFile: (path: string) => state.files.some((file) => file.path === path && !file.directory),
    isTaken: (path: string) => state.files.some((file) => file.path === path),

    async whileSaving<Result>(work: () => Promise<Result>) {
      writers++
      setState({ saving: true, error: "" })
      try {
        return await work()
      } finally {
        setState({ saving: --writers > 0 })
      }
    }
  }
}
