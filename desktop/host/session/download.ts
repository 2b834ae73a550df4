// Downloads files. They are written under a random name in the user data folder, and moved to their place when they are
// complete.

import { randomUUID } from "node:crypto"
import { EventEmitter } from "node:events"
import { createWriteStream } from "node:fs"
import { copyFile, mkdir, rm } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { pipeline } from "node:stream/promises"
import { move, remove } from "#common/node/file-in-use.ts"
import { getPath } from "#desktop/host/app/program.ts"
import { browser } from "#desktop/host/browser/browser.ts"
import { fromBrowserURL } from "#desktop/host/browser/scheme.ts"
import { createEvent, emitAndCheckPrevented, type Like } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import { downloadNameOf } from "#desktop/host/session/file-name.ts"
import { askForPath } from "#desktop/host/system/dialog/files.ts"
import { Frame } from "#desktop/host/window/frame.ts"

type State = ReturnType<Electron.DownloadItem["getState"]>
type Source = { urls: string[]; disposition: string; name: string; mimeType: string; file: string; stop: () => void }
type Fetcher = { send(request: Request): Promise<Response> }
type Owner = {
  session: EventEmitter
  redirectsTo(url: string): string[] | undefined
  dispositionOf(url: string): string | undefined
}

const MAX_REDIRECTS = 20
const temporaryFolder = () => join(getPath("userData"), "Downloading")

/** Tracks the downloads that pages start. */
export async function watchDownloads(ownerOf: (frameId: string) => Promise<Owner | undefined>) {
  const runningDownloads = new Map<string, DownloadItem>()
  const { root } = browser
  root.on("Browser.downloadWillBegin", ({ guid, url, suggestedFilename: name, frameId }) => {
    const stop = () => void root.send("Browser.cancelDownload", { guid }).catch(logFailure("cancel a download"))
    const address = fromBrowserURL(url)
    const file = join(temporaryFolder(), guid)
    const source: Source = { urls: [address], disposition: "", name, mimeType: "", file, stop }
    const item = new DownloadItem(source)
    runningDownloads.set(guid, item)
    item.pathChosen = ownerOf(frameId).then((contents) => {
      source.urls = contents?.redirectsTo(address) ?? source.urls
      source.disposition = contents?.dispositionOf(address) ?? ""
      return item.announce(contents?.session, contents)
    })
  })
  root.on("Browser.downloadProgress", ({ guid, state, receivedBytes, totalBytes }) => {
    const item = runningDownloads.get(guid)
    item?.setProgress(receivedBytes, totalBytes)
    if (state === "inProgress") return
    runningDownloads.delete(guid)
    void item?.finish(state === "completed")
  })
  await rm(temporaryFolder(), { recursive: true, force: true })
  await root.send("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: temporaryFolder(),
    eventsEnabled: true
  })
}

/** Runs a download that the program itself has requested. */
export async function download(session: EventEmitter & Fetcher, address: string, contents: object | undefined) {
  const controller = new AbortController()
  const urls = [address]
  const response = await fetchWithRedirects(session, urls, controller.signal).catch(logFailure("start a download"))
  const url = urls.at(-1) ?? address
  const file = join(temporaryFolder(), randomUUID())
  const mimeType = response?.headers.get("content-type")?.split(";")[0] ?? ""
  const header = response?.headers.get("content-disposition") ?? ""
  const name = downloadNameOf(url, header)
  // As in Electron, bytes that aren't UTF-8 are replaced.
  const disposition = Buffer.from(header, "latin1").toString()
  const item = new DownloadItem({ urls, disposition, name, mimeType, file, stop: () => controller.abort() })
  item.pathChosen = item.announce(session, contents)
  if (!response?.ok || !response.body) return item.finish(false)

  const total = Number(response.headers.get("content-length"))
  async function* withProgress(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      item.setProgress(item.getReceivedBytes() + chunk.length, total)
      yield chunk
    }
  }
  try {
    await mkdir(temporaryFolder(), { recursive: true })
    await pipeline(withProgress(response.body), createWriteStream(file))
    await item.finish(true)
  } catch (error) {
    if (!controller.signal.aborted) logFailure("download")(error)
    await item.finish(false)
  }
}

/** Follows redirects one by one, so that each site gets only its own cookies. The addresses are added to `urls`. */
async function fetchWithRedirects(session: Fetcher, urls: string[], signal: AbortSignal): Promise<Response> {
  const url = urls.at(-1) ?? ""
  const response = await session.send(new Request(url, { signal, redirect: "manual" }))
  const next = response.status >= 300 && response.status < 400 && response.headers.get("location")
  if (!next) return response
  if (urls.length > MAX_REDIRECTS) throw new Error("net::ERR_TOO_MANY_REDIRECTS")
  await response.body?.cancel()
  urls.push(new URL(next, url).href)
  return fetchWithRedirects(session, urls, signal)
}

class DownloadItem extends EventEmitter implements Like<Electron.DownloadItem> {
  savePath = ""
  /** Settles when the program or the user has chosen where to save the file. */
  pathChosen: Promise<unknown> = Promise.resolve()
  readonly #source: Source
  readonly #startTime = Date.now() / 1000
  #state: State = "progressing"
  #received = 0
  #total = 0
  #dialogOptions: Electron.SaveDialogOptions = {}

  constructor(source: Source) {
    super()
    this.#source = source
  }

  getURL = () => this.#source.urls.at(-1) ?? ""
  getURLChain = () => [...this.#source.urls]
  getContentDisposition = () => this.#source.disposition
  getFilename = () => this.#source.name
  getMimeType = () => this.#source.mimeType
  getStartTime = () => this.#startTime
  getState = () => this.#state
  getReceivedBytes = () => this.#received
  getTotalBytes = () => this.#total
  getSavePath = () => this.savePath
  setSavePath = (path: string) => void (this.savePath = path)
  setSaveDialogOptions = (options: Electron.SaveDialogOptions) => void (this.#dialogOptions = options)
  isPaused = () => false
  canResume = () => false

  cancel() {
    if (this.#state === "progressing") this.#source.stop()
    this.#end("cancelled")
  }

  /** Announces the download to the program, and asks the user for a place if the program doesn't set one. */
  async announce(session: EventEmitter | undefined, contents: object | undefined) {
    if (session && emitAndCheckPrevented(session, "will-download", this, contents)) this.cancel()
    if (this.savePath || this.#state !== "progressing") return
    const defaultPath = join(getPath("downloads"), this.#source.name)
    const options = { title: this.getURL(), defaultPath, ...this.#dialogOptions }
    const path = await Frame.withAny((frame) => askForPath(frame, options)).catch(logFailure("ask where to save"))
    if (path) this.setSavePath(path)
    else this.cancel()
  }

  setProgress(received: number, total: number) {
    this.#received = received
    this.#total = total
    if (this.#state === "progressing") this.emit("updated", createEvent(), this.#state)
  }

  async finish(isComplete: boolean) {
    const { file } = this.#source
    await this.pathChosen
    const isSaved =
      isComplete &&
      this.#state === "progressing" &&
      (await moveToAnyDisk(file, this.savePath).then(() => true, logFailure("save a download")))
    await remove(file).catch(logFailure("clear a download away"))
    this.#end(isSaved ? "completed" : "interrupted")
  }

  #end(state: State) {
    if (this.#state !== "progressing") return
    this.#state = state
    this.emit("done", createEvent(), state)
  }
}

/**
 * Moves a file. To another disk, it is first copied beside the target, so that a full disk never leaves an incomplete
 * file in its place.
 */
async function moveToAnyDisk(file: string, target: string) {
  await mkdir(dirname(target), { recursive: true })
  await move(file, target).catch(async (error: NodeJS.ErrnoException) => {
    if (error.code !== "EXDEV") throw error
    const draft = join(dirname(target), `.${basename(file)}`)
    await copyFile(file, draft)
      .then(() => move(draft, target))
      .finally(() => remove(draft))
  })
}
