// Creates files and folders, and uploads files with a result for each.

import { latexTransferPath, latexUploadJunk } from "#common/latex/path.ts"
import { createState } from "#renderer/kit/state.ts"
import type { LatexCompileController } from "#renderer/latex/compile/compile-controller.ts"
import { createErrorReports, isDiskFull, unwrapResult } from "#renderer/latex/source/actions/error-reports.ts"
import type { Project } from "#renderer/latex/source/project.ts"
import type { LatexSaver } from "#renderer/latex/source/save/saver.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export interface UploadEntry {
  /** The path in the project, including the target folder. */
  path: string
  /** The files of a dropped folder are read only when it is their turn. */
  file: File | (() => Promise<File>)
}

interface UploadFailure extends UploadEntry {
  reason: "invalid" | "exists" | "main-exists" | "failed"
}

interface TransferState {
  /** The filter of the file tree. */
  query: string
  /** What the create form creates. */
  kind: "file" | "folder"
  /** A new folder, which the tree should expand. */
  folderToExpand: string
  preparing: boolean
  uploading: boolean
  total: number
  completed: number
  succeeded: number
  /** The path of the current entry. */
  path: string
  notice: string
  failed: UploadFailure[]
}

interface TransferParts extends Pick<LatexCompileController, "runBetweenCompiles"> {
  project: Project
  saver: LatexSaver
  createFile: () => Promise<void>
}

export function createLatexTransfers(
  tab: TabContext,
  { project, saver, createFile, runBetweenCompiles }: TransferParts
) {
  const { state, setState, props, t } = tab
  const { refuse, withErrorReport } = createErrorReports(tab)
  const [transfer, update] = createState<TransferState>({
    query: "",
    kind: "file",
    folderToExpand: "",
    preparing: false,
    uploading: false,
    total: 0,
    completed: 0,
    succeeded: 0,
    path: "",
    notice: "",
    failed: []
  })
  const set = (change: Partial<TransferState>) => update((draft) => Object.assign(draft, change))
  const busy = () => transfer.preparing || transfer.uploading
  const isValid = () => tab.isCurrent() && tab.writable()

  function startCreate(kind: TransferState["kind"], folder = "") {
    if (!isValid() || busy() || state.loading || state.saving) return
    set({ query: "", kind })
    setState({ createOpen: true, newPath: folder && `${folder}/`, renameOpen: false, error: "" })
  }

  async function create() {
    if (busy() || !state.newPath.trim()) return
    if (transfer.kind === "file") return createFile()
    const path = latexTransferPath(state.newPath.trim())
    if (!path) return refuse("invalidPath")
    if (tab.isTaken(path)) return refuse("fileExists")
    await runTransfer(() => tab.whileSaving(() => createFolder(path)))
  }

  async function createFolder(path: string) {
    const receipt = unwrapResult(await props.bridge.latex.createFolder(state.projectID, path, props.accountID ?? ""))
    if (receipt.outcome === "exists") return refuse("fileExists")
    if (receipt.path !== path) throw new Error("Another folder was made")
    if (!(await project.refreshFiles())) return
    set({ folderToExpand: path })
    setState({ createOpen: false, newPath: "" })
  }

  /** A retry includes the earlier successes in its counts. */
  async function upload(entries: readonly UploadEntry[], isRetry = false) {
    const wanted = entries.filter(({ path }) => !latexUploadJunk(path))
    if (busy() || wanted.length === 0) return
    await runTransfer(() => uploadAll(wanted, isRetry ? transfer.succeeded : 0))
  }

  async function uploadAll(entries: readonly UploadEntry[], earlierSuccesses: number) {
    const counts = {
      total: earlierSuccesses + entries.length,
      completed: earlierSuccesses,
      succeeded: earlierSuccesses
    }
    set({ ...counts, failed: [], notice: "", uploading: true, preparing: false })
    setState({ createOpen: false, renameOpen: false, error: "" })
    const occupied = new Set(state.files.map(({ path }) => path.toLowerCase()))

    for (const { path, file } of entries) {
      set({ path })
      const outcome = await uploadEntry({ path, file }, occupied).catch((error: unknown) => {
        if (isDiskFull(error)) refuse("diskFull")
        return logFailure("upload a file")(error)
      })
      if (!isValid()) return
      update((draft) => {
        draft.completed++
        if (outcome === "created") draft.succeeded++
        else draft.failed.push({ path, file, reason: outcome ?? "failed" })
      })
    }
    const files = await project.refreshFiles().catch(logFailure("list the files after an upload"))
    if (files === null) set({ notice: t("quorvel.latex.refreshFilesFailed") })
  }

  async function uploadEntry(entry: UploadEntry, occupied: Set<string>) {
    const path = latexTransferPath(entry.path)
    if (!path) return "invalid"
    const isMain = path.toLowerCase() === state.project?.mainFile?.toLowerCase()
    if (occupied.has(path.toLowerCase())) return isMain ? "main-exists" : "exists"
    const file = typeof entry.file === "function" ? await entry.file() : entry.file
    const content = { path, name: file.name, mimeType: file.type, bytes: new Uint8Array(await file.arrayBuffer()) }
    if (!isValid()) return "failed"
    const receipt = unwrapResult(await props.bridge.latex.uploadFile(state.projectID, content, props.accountID ?? ""))
    if (receipt.path !== path) throw new Error("Another file was stored")
    occupied.add(path.toLowerCase())
    return receipt.outcome
  }

  /** Runs a transfer when the open file is saved and no compile is running. */
  async function runTransfer(work: () => Promise<unknown>) {
    if (!isValid() || state.loading) return
    if (state.composing || state.conflict) return refuse("saveBeforeFiles")
    set({ preparing: true })
    try {
      await runBetweenCompiles(async () => isValid() && (await saver.ensureSaved()) && isValid() && work())
    } finally {
      set({ preparing: false, uploading: false, path: "" })
    }
  }

  return {
    state: transfer,
    busy,
    startCreate,
    create: withErrorReport("create a folder", create),
    upload,
    retry: () => upload(transfer.failed, true),
    search: (query: string) => set({ query })
  }
}
