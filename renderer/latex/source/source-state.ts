// The state of a LaTeX tab.

import type { LatexFile, LatexProject } from "#common/latex/records.ts"
import { createState, overwrite } from "#renderer/kit/state.ts"
import type { StoredText, TrashRow } from "#renderer/latex/source/file/record.ts"
import type { SessionStatus } from "#renderer/latex/source/shared/session.ts"

export type LatexMode = "source" | "split" | "preview"

/** The open file and the view mode. */
export interface LatexPlace {
  path: string
  mode: LatexMode
}

export interface LatexState {
  /** Empty until the tab is first shown. */
  projectID: string
  project: LatexProject | undefined
  files: LatexFile[]

  /** The path of the open file. Empty if there is none. */
  path: string
  content: string
  /** The text that was last known to be stored. */
  saved: string
  /** 0 until a file is loaded. */
  version: number
  asset: { url: string; image: boolean } | undefined
  /** The stored text, if it conflicts with `content` and the user has to decide. */
  conflict: StoredText | undefined
  conflictOpen: boolean
  syncStatus: SessionStatus | "idle"
  /** Whether an IME composition is active in the editor. */
  composing: boolean
  /** Why the last save of the open text failed. */
  saveFailure: "saveFailed" | "diskFull" | undefined

  loading: boolean
  /** Whether a save or a file action is running. */
  saving: boolean
  /** Why the last action failed. What keeps the open text from being stored has a notice of its own. */
  error: string
  mode: LatexMode

  /** Whether it is known if there is a PDF. */
  isPdfKnown: boolean
  /** The object URL of the latest PDF, and the job that created it. */
  pdf: string
  pdfJob: string
  /** Whether the PDF of a later compile could not be loaded. */
  isPdfOutdated: boolean
  pdfPage: number | undefined
  /** The running compile job, or "starting" until it is submitted. */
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
  saveFailure: undefined,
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
    isPdfKnown: false,
    pdf: "",
    pdfJob: "",
    isPdfOutdated: false,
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
  /** Updates several fields in one change. */
  const setState = (change: Partial<LatexState>) => update((draft) => Object.assign(draft, change))
  let runningSaves = 0

  return {
    state,
    setState,
    /** Updates the list in place: it reloads after every pause in typing, and usually only one version differs. */
    setFiles: (files: LatexFile[]) => update((draft) => overwrite(draft.files, files)),
    /** Depends only on the role: saving must work while a deletion or a review has locked the project. */
    writable: () => state.project !== undefined && state.project.myRole !== "viewer",
    hasFile: (path: string) => state.files.some((file) => file.path === path && !file.directory),
    /** Names that differ only in case are the same file on Windows and macOS. A file may take such a name of its own. */
    isTaken: (path: string, exceptPath?: string) =>
      state.files.some((file) => file.path !== exceptPath && isSameName(file.path, path)),

    async whileSaving<Result>(work: () => Promise<Result>) {
      runningSaves++
      setState({ saving: true })
      try {
        return await work()
      } finally {
        setState({ saving: --runningSaves > 0 })
      }
    }
  }
}

const isSameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()
