// Picks, opens and pastes files of this computer.

import type { DesktopApi } from "#common/bridge.ts"
import { failed } from "#renderer/platform/failed.ts"
import { detectOS } from "#renderer/platform/os.ts"
import type { DesktopAbilities } from "#renderer/platform/platform.ts"

// prettier-ignore
const ATTACHMENT_EXTENSIONS = [
  "png", "jpg", "jpeg", "gif", "webp", "pdf",
  "txt", "md", "markdown", "rst", "tex", "bib", "sty", "cls", "bst", "typ", "ris", "enw", "log",
  "csv", "tsv", "json", "jsonl", "xml", "yaml", "yml", "toml", "ini", "html", "css", "ipynb",
  "py", "r", "rmd", "qmd", "m", "jl", "do", "sas", "sps", "sql", "sh", "js", "jsx", "ts", "tsx",
  "c", "h", "cc", "cpp", "hpp", "cs", "f90", "go", "java", "rs"
]

export function createFileAbilities(api: DesktopApi) {
  // Holds the paths weakly, so an entry doesn't keep its file in memory.
  const pickedPaths = new WeakMap<File, string>()

  return {
    openDirectoryPickerDialog: (options) =>
      api.openDirectoryPicker({ multiple: options?.multiple ?? false, title: options?.title }),

    // Calls `onFiles` only if something was picked. The files must be read before its promise
    // settles, because the token is released right after.
    async openAttachmentPickerDialog({ multiple = false, title, defaultPath, extensions }, onFiles) {
      const filter = extensions ?? ATTACHMENT_EXTENSIONS
      const picked = await api.openFilePicker({ multiple, title, defaultPath, extensions: filter })
      if (!picked) return
      const readable = picked.files.map(({ path, name, size }) => ({
        name,
        size,
        async read() {
          const file = new File([await api.readPickedFile(picked.token, path)], name)
          pickedPaths.set(file, path)
          return file
        }
      }))
      try {
        // Without this `await`, the release would run while the files are still being read.
        await onFiles(readable)
      } finally {
        await api.releasePickedFiles(picked.token).catch(failed("release the picked files"))
      }
    },

    // Files built by `read` consist of bytes only, so their path comes from the map. Other files
    // are looked up through the bridge.
    getPathForFile: (file) => pickedPaths.get(file) ?? api.getPathForFile(file),
    saveFilePickerDialog: (options) => api.saveFilePicker({ title: options?.title, defaultPath: options?.defaultPath }),
    openLocalFile: (url) => void api.openLocalFile(url).catch(failed("open the file")),
    revealPath: api.revealPath,
    checkAppExists: api.checkAppExists,

    async openPath(path, application) {
      // Only Windows needs the application's name resolved to a program first. Elsewhere the name
      // is passed on as it is.
      if (!application || detectOS() !== "windows") return api.openPath(path, application)
      const program = await api.resolveAppPath(application).catch(failed(`find ${application}`))
      // If no program was found, the path is opened without naming one.
      return api.openPath(path, program ?? undefined)
    },

    async readClipboardImage() {
      const image = await api.readClipboardImage().catch(failed("read the clipboard"))
      // The clipboard gives no file name, so the current time makes one. Without an image the
      // result is null.
      return image ? new File([image.buffer], `pasted-image-${Date.now()}.png`, { type: "image/png" }) : null
    }
  } satisfies Partial<DesktopAbilities>
}
