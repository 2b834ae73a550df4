// What the pages take from packages without importing it: the file icons, and the licences of fonts and icons.

import { readFileSync } from "node:fs"
import { join } from "node:path"
import type { Plugin } from "vite"

export const artwork: Plugin = {
  name: "artwork",
  configureServer(server) {
    const icons = fileIcons()
    server.middlewares.use((request, response, next) => {
      const file = icons.get(request.url?.slice(1) ?? "")
      if (file) response.setHeader("content-type", "image/svg+xml").end(readFileSync(file))
      else next()
    })
  },
  generateBundle() {
    for (const [fileName, file] of fileIcons()) this.emitFile({ type: "asset", fileName, source: readFileSync(file) })
    const licences = licensed.map((name) => `${name}\n\n${readFileSync(join(packages, name, "LICENSE"), "utf8")}`)
    this.emitFile({ type: "asset", fileName: "licenses.txt", source: licences.join(`\n${"-".repeat(80)}\n\n`) })
  }
}

const packages = join(import.meta.dirname, "../../node_modules")

const licensed = [
  "@fontsource-variable/inter",
  "@fontsource-variable/jetbrains-mono",
  "@fontsource-variable/noto-sans-sc",
  "@fontsource-variable/noto-serif-sc",
  "lucide-static",
  "material-icon-theme"
]

/** The file of each address. One file an icon, so that a page fetches the few that it shows. */
function fileIcons() {
  const folder = join(packages, "material-icon-theme/dist")
  const manifest: { iconDefinitions: Record<string, { iconPath: string }> } = JSON.parse(
    readFileSync(join(folder, "material-icons.json"), "utf8")
  )
  const icons = Object.entries(manifest.iconDefinitions)
  return new Map(icons.map(([name, { iconPath }]) => [`file-icons/${name}.svg`, join(folder, iconPath)]))
}
