// The main process's side of the file dialogs. The frame page only shows a folder and returns the user's next step.

import { randomUUID } from "node:crypto"
import { mkdir, readdir, stat } from "node:fs/promises"
import { homedir } from "node:os"
import { basename, dirname, extname, join, resolve } from "node:path"
import { compareNames } from "#common/file-name/name-order.ts"
import { isWindowsName } from "#common/file-name/windows-name.ts"
import { getPath } from "#desktop/host/app/program.ts"
import { logFailure, resultWithin } from "#desktop/host/failure.ts"
import type { Entry, Listing } from "#desktop/host/page/contract.ts"
import { type Texts, texts } from "#desktop/host/system/dialog/texts.ts"
import type { Frame } from "#desktop/host/window/frame.ts"

type Options = Pick<Electron.OpenDialogOptions, "title" | "defaultPath" | "buttonLabel" | "filters">

export function askForPaths(frame: Frame, options: Electron.OpenDialogOptions): Promise<string[]> {
  const { properties = [] } = options
  const wants = properties.includes("openDirectory") ? "folders" : "files"
  return browse(frame, options, wants, { multiple: properties.includes("multiSelections") })
}

export async function askForPath(frame: Frame, options: Electron.SaveDialogOptions): Promise<string | undefined> {
  // As with Electron on some Linux desktops, an existing file is otherwise replaced without asking.
  const asksToReplace = options.properties?.includes("showOverwriteConfirmation")
  return (await browse(frame, options, "name", { asksToReplace }))[0]
}

async function browse(
  frame: Frame,
  options: Options,
  wants: Listing["wants"],
  { multiple = false, asksToReplace = false }
): Promise<string[]> {
  const box = randomUUID()
  const words = texts[frame.language]
  const confirm = options.buttonLabel || { files: words.open, folders: words.choose, name: words.save }[wants]
  const start = resolve(getPath("downloads"), options.defaultPath ?? "")
  const name = wants === "name" && (await kindOf(start)) !== "folder" ? basename(start) : ""
  const drives = await findDrives()
  const dialogOptions = { title: options.title || confirm, confirm, wants, multiple, name, drives, texts: words }
  const list = async (folder: string) => ({ folder, entries: await entriesOf(folder, wants, options.filters) })

  let current = { folder: await nearestFolder(start), entries: new Array<Entry>() }
  let problem = ""
  const attempt = <Value>(work: Promise<Value>) => work.catch((error) => void (problem = explain(error, words)))
  const openFolder = async (folder: string) => void (current = (await attempt(list(folder))) ?? current)
  await openFolder(current.folder)
  try {
    for (;;) {
      const step = await frame.call("browse", box, { ...dialogOptions, ...current, problem })
      problem = ""
      if (step.kind === "cancel") return []
      const names = step.kind === "choose" ? step.names : [step.kind === "go" ? step.path : step.name]
      const isNew = step.kind === "create" || (step.kind === "choose" && wants === "name")
      const newName = isNew ? names[0]?.split(/[\\/]/).at(-1) : undefined
      if (newName !== undefined && process.platform === "win32" && !isWindowsName(newName)) {
        problem = words.notOnWindows.replace("{name}", () => newName)
        continue
      }
      const paths = names.map((one) => resolve(current.folder, one.replace(/^~(?=\/)/, homedir)))
      let [path = current.folder] = paths
      let kind = await kindOf(path)
      if (wants === "name" && step.kind === "choose" && kind !== "folder") {
        path = withExtension(path, options.filters)
        kind = await kindOf(path)
      }

      if (step.kind === "create") await attempt(mkdir(path).then(() => openFolder(path)))
      else if (step.kind === "choose" && wants === "folders" && kind === "folder")
        return paths.length > 0 ? paths : [path]
      else if (kind === "file" && wants === "files") return paths
      else if (kind === "folder" || wants !== "name" || step.kind === "go") await openFolder(path)
      else if (
        kind === "file"
          ? !asksToReplace || (await mayReplace(frame, path, words))
          : await attempt(readdir(dirname(path)))
      )
        return [path]
    }
  } finally {
    await frame.call("dismiss", box).catch(logFailure("close a file dialog"))
  }
}

/** Adds the first extension of the filter, because other programs couldn't open a file without one. */
function withExtension(path: string, [filter]: Electron.FileFilter[] = []) {
  const [extension = "*"] = filter?.extensions ?? []
  const isNamed = filter?.extensions.some((one) => path.toLowerCase().endsWith(`.${one.toLowerCase()}`))
  return extension === "*" || isNamed ? path : `${path}.${extension}`
}

async function entriesOf(
  folder: string,
  wants: Listing["wants"],
  filters: Electron.FileFilter[] = []
): Promise<Entry[]> {
  const extensions = filters.flatMap((filter) => filter.extensions).map((extension) => extension.toLowerCase())
  const fits = (name: string) =>
    extensions.length === 0 || extensions.includes("*") || extensions.includes(extname(name).slice(1).toLowerCase())
  const found = (await readdir(folder, { withFileTypes: true })).filter(({ name }) => !name.startsWith("."))
  const entries = await Promise.all(
    found.map(async (entry) => ({
      name: entry.name,
      isFolder: entry.isSymbolicLink() ? (await kindOf(join(folder, entry.name))) === "folder" : entry.isDirectory()
    }))
  )
  return entries
    .filter(({ name, isFolder }) => isFolder || (wants !== "folders" && fits(name)))
    .sort((one, other) => Number(other.isFolder) - Number(one.isFolder) || compareNames(one.name, other.name))
}

/** Returns the top folders of Windows' drives, which no folder contains. */
async function findDrives(): Promise<string[]> {
  if (process.platform !== "win32") return []
  const drives = Array.from("ABCDEFGHIJKLMNOPQRSTUVWXYZ", (letter) => `${letter}:\\`)
  // A disk that sleeps and a network drive whose computer is off answer late. Letters without a drive answer at once.
  const kinds = await Promise.all(drives.map((drive) => resultWithin(500, kindOf(drive))))
  return drives.filter((_, index) => kinds[index] !== "nothing")
}

/** Errors are ignored here. The next operation with the path reports them. */
function kindOf(path: string): Promise<"folder" | "file" | "nothing"> {
  return stat(path).then(
    (found) => (found.isDirectory() ? "folder" : "file"),
    () => "nothing"
  )
}

async function nearestFolder(path: string): Promise<string> {
  return path === dirname(path) || (await kindOf(path)) === "folder" ? path : nearestFolder(dirname(path))
}

async function mayReplace(frame: Frame, path: string, words: Texts): Promise<boolean> {
  const message = words.exists.replace("{name}", () => basename(path))
  const box = { message, detail: words.existsDetail, buttons: [words.replace, words.cancel], defaultId: 1, cancelId: 1 }
  return (await frame.call("message", randomUUID(), { ...box, warning: true })).response === 0
}

function explain({ code = "", path = "" }: NodeJS.ErrnoException, words: Texts): string {
  const known: Record<string, string> = {
    ENOENT: words.missing,
    EACCES: words.denied,
    EPERM: words.denied,
    EEXIST: words.taken
  }
  return (known[code] ?? words.failed).replace("{code}", code).replace("{name}", () => basename(path))
}
