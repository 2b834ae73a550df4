// Compiles projects with the TeX installation of the user, one job at a time for each project, and provides the
// results.

import { existsSync } from "node:fs"
import { mkdir, readdir, readFile, rm } from "node:fs/promises"
import { basename, join, posix } from "node:path"
import { setImmediate } from "node:timers/promises"
import { LATEX_ENGINES, type LatexEngine } from "#common/latex/engine.ts"
import { pdfFaultsIn } from "#common/latex/log.ts"
import type { LatexLogError, PdfPoint, SourcePoint } from "#common/latex/records.ts"
import { messageText } from "#common/native/message-text.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import {
  lackingCharacters,
  withoutLackingCharacters,
  type WrittenText
} from "#desktop/local/latex/encoding/encodings.ts"
import { encodeSource } from "#desktop/local/latex/encoding/source-text.ts"
import type { Files } from "#desktop/local/latex/files/files.ts"
import { decodeText } from "#desktop/local/latex/files/kind.ts"
import type { Latex } from "#desktop/local/latex/latex.ts"
import type { Database } from "#desktop/local/storage/database.ts"
import { compile } from "#desktop/local/tex/build/compile.ts"
import { REMOVE_OPTIONS, type Source } from "#desktop/local/tex/build/folder.ts"
import { LIMITS, type Limits } from "#desktop/local/tex/build/watchdog.ts"
import { CompileFailure, failureMessage, FAILURES } from "#desktop/local/tex/failure.ts"
import { ARTIFACTS, createJobs, type Ending, INTERRUPTED, type Job } from "#desktop/local/tex/jobs.ts"
import { createQueue } from "#desktop/local/tex/queue.ts"
import { lineOfPlace, type Lookup, placeOfLine } from "#desktop/local/tex/synctex.ts"
import { createInstallationFinder } from "#desktop/local/tex/system/installation.ts"
import { createPrograms } from "#desktop/local/tex/system/programs.ts"

export type Compiler = ReturnType<typeof openCompiler>

export interface CompilerOptions {
  /** TeX is searched for on its PATH. */
  environment?: NodeJS.ProcessEnv
  limits?: Partial<Limits>
}

const CANCELLED = new CompileFailure("Cancelled")
const CLOSED = new CompileFailure("Closed")
const LOOKUP_TIMEOUT_MS = 20_000

export function openCompiler(
  { directory, database, latex }: { directory: string; database: Database; latex: Latex },
  { environment = process.env, limits }: CompilerOptions = {}
) {
  const buildFolders = join(directory, "build")
  const jobFolders = join(directory, "jobs")
  const jobs = createJobs(database)
  const queue = createQueue()
  const findInstallation = createInstallationFinder(environment)
  // They are kept: if the database was lost, they may have the only copy of a paper.
  const unknownFolders = setImmediate().then(foldersWithoutJob)
  let sweeping = unknownFolders.then(() => undefined, reportSweep)

  latex.projects.onRemoved((projectID) => sweep(queue.stopKey(projectID, CANCELLED)))

  async function runJob(job: Job, signal: AbortSignal) {
    const failed = (error: unknown): Ending => ({ status: "failed", message: failureMessage(error) })
    const ending = await build(job, signal).catch(failed)
    try {
      jobs.end(job.id, endingAfter(signal, ending))
      jobs.prune(job.projectID)
    } catch (error) {
      console.error("Could not store the end of a compile job", error)
    }
    sweep()
  }

  async function build({ id, projectID, engine, mainFile }: Job, signal: AbortSignal) {
    signal.throwIfAborted()
    jobs.begin(id)
    const installation = await requireInstallation(engine, signal)
    const folders = { buildFolder: join(buildFolders, projectID), jobFolder: join(jobFolders, id) }
    const texts = latex.encodings.listForTeX({ id: projectID, engine, mainFile })
    const sources = sourcesOf(latex.files, projectID, texts)
    const faults = texts.flatMap((text) => encodingFaults(latex.files, text))
    const { encoding = "utf-8" } = texts.find(({ file }) => file.path === mainFile) ?? {}
    const limited = { limits: { ...LIMITS, ...limits }, signal }
    return compile({ engine, mainFile, encoding, sources, faults, installation, ...folders, ...limited })
  }

  async function requireInstallation(engine: LatexEngine, signal: AbortSignal) {
    const { program } = LATEX_ENGINES[engine]
    const installation = await findInstallation(program, signal)
    if (!installation) throw new CompileFailure(FAILURES.noEngine(program))
    return installation
  }

  async function foldersWithoutJob() {
    const parents = [jobFolders, buildFolders].filter(existsSync)
    const list = async (parent: string) => (await readdir(parent)).map((name) => join(parent, name))
    const folders = (await Promise.all(parents.map(list))).flat()
    const owned = jobs.ids()
    return folders.filter((folder) => !owned.has(basename(folder)))
  }

  /** Removes the folders of the jobs and projects that were deleted since the start. */
  function sweep(after?: Promise<void>) {
    async function removeUnowned() {
      const kept = await unknownFolders
      for (const path of await foldersWithoutJob()) if (!kept.includes(path)) await rm(path, REMOVE_OPTIONS)
    }
    sweeping = Promise.all([sweeping, after]).then(removeUnowned).catch(reportSweep)
  }

  const list = (projectID: string) => jobs.list(latex.projects.get(projectID).id)

  function get(projectID: string, jobID: string) {
    const job = list(projectID).find(({ id }) => id === jobID)
    if (!job) throw new HttpError("not_found", messageText("local.noJob"))
    return job
  }

  function artifact(jobID: string, kind: keyof typeof ARTIFACTS) {
    const path = join(jobFolders, jobID, ARTIFACTS[kind])
    return existsSync(path) ? path : undefined
  }

  async function log({ id }: Job) {
    const path = artifact(id, "log")
    return path ? readFile(path, "utf8") : ""
  }

  async function lookupIn(projectID: string, jobID: string): Promise<Lookup> {
    const { id, root, engine, mainFile } = get(projectID, jobID)
    if (root === null || !artifact(id, "pdf")) throw new HttpError("conflict", messageText("local.noPdf"))
    const signal = AbortSignal.timeout(LOOKUP_TIMEOUT_MS)
    const folders = { root: join(jobFolders, id), home: join(buildFolders, projectID, "home"), directory: "." }
    await mkdir(folders.home, { recursive: true })
    const programs = createPrograms(await requireInstallation(engine, signal), folders, signal)
    const textOf = (path: string) => {
      const file = latex.files.list(projectID).find((own) => own.path === path)
      return file?.kind === "text" ? latex.files.text(file) : ""
    }
    return { jobFolder: folders.root, origin: { root, directory: posix.dirname(mainFile) }, programs, textOf }
  }

  return {
    list,
    get,
    artifact,
    errors: jobs.errors,
    log,

    start(projectID: string, otherMainFile?: string) {
      const { engine, ...project } = latex.projects.get(projectID)
      const mainFile = otherMainFile ?? project.mainFile
      // A queued job reads the files only when it starts, so it will compile the current ones.
      const waiting = list(projectID).find(
        (job) => job.status === "queued" && job.mainFile === mainFile && job.engine === engine
      )
      if (waiting) return waiting
      const job = jobs.add({ projectID, mainFile, engine })
      queue.add(projectID, job.id, (signal) => runJob(job, signal))
      return job
    },

    /** Resolves once the job's processes have ended. Has no effect on a finished job. */
    async cancel(projectID: string, jobID: string) {
      await queue.stop(get(projectID, jobID).id, CANCELLED)
      return get(projectID, jobID)
    },

    async newestReport(projectID: string) {
      const [job] = list(projectID)
      if (!job) return undefined
      const { id, status, message } = job
      const faults = status === "success" ? pdfFaultsIn(await log(job)) : {}
      return { job_id: id, status, error_message: message, errors: jobs.errors(id), ...faults }
    },

    pdfPlaceOf: async (projectID: string, jobID: string, point: SourcePoint) =>
      placeOfLine(await lookupIn(projectID, jobID), point),

    sourceLineAt: async (projectID: string, jobID: string, point: PdfPoint) =>
      lineOfPlace(await lookupIn(projectID, jobID), point),

    async close() {
      await queue.stopAll(CLOSED)
      await sweeping
    }
  }
}

const reportSweep = (error: unknown) => console.error("Could not remove old compile folders", error)

function endingAfter({ reason }: AbortSignal, ending: Ending): Ending {
  if (reason === CANCELLED) return { status: "cancelled" }
  return reason === CLOSED && ending.status === "failed" ? { status: "cancelled", message: INTERRUPTED } : ending
}

/** Reads all texts at once, because the user goes on typing. Assets never change, so they are read on demand. */
function sourcesOf(files: Files, projectID: string, texts: readonly WrittenText[]) {
  const encodings = new Map(texts.map(({ file, encoding }) => [file.id, encoding]))
  return files.list(projectID).map((file): Source => {
    const encoding = encodings.get(file.id)
    const source = { path: file.path, revision: `${file.id} ${file.version} ${encoding}`, size: file.size }
    if (file.kind === "directory") return source
    if (!encoding) return { ...source, read: () => files.bytes(file) }
    const content = files.bytes(file)
    const text = () => decodeText(content)
    if (encoding === "utf-8") return { ...source, text, read: () => content }
    return { ...source, text, read: () => encodeSource(withoutLackingCharacters(text(), encoding), encoding) }
  })
}

/** The characters that TeX can't read, because the encoding of their file lacks them. */
const encodingFaults = (files: Files, { file, encoding }: WrittenText): LatexLogError[] =>
  encoding === "utf-8"
    ? []
    : lackingCharacters(files.read(file), encoding).map(({ line, character }) => ({
        file: file.path,
        line,
        message: FAILURES.lackingCharacter(character, encoding)
      }))
