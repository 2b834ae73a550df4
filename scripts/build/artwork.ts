// What the pages take from packages without importing it: file icons and the PDF reader's data.

import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import type { Plugin } from "vite"
import { pageFileHeaders } from "#common/page-file.ts"

export const artwork: Plugin = {
  name: "artwork",
  configureServer(server) {
    const files = copiedFiles()
    server.middlewares.use((request, response, next) => {
      const name = request.url?.slice(1) ?? ""
      const file = files.get(name)
      if (file) response.writeHead(200, pageFileHeaders(name)).end(readFileSync(file))
      else next()
    })
  },
  generateBundle() {
    for (const [fileName, file] of copiedFiles()) this.emitFile({ type: "asset", fileName, source: readFileSync(file) })
  }
}

const packages = join(import.meta.dirname, "../../node_modules")

/** The file of each address. */
const copiedFiles = () => new Map([...fileIcons(), ...pdfData()])

/** One file an icon, so that a page fetches the few that it shows. */
function fileIcons() {
  const folder = join(packages, "material-icon-theme/dist")
  const manifest: { iconDefinitions: Record<string, { iconPath: string }> } = JSON.parse(
    readFileSync(join(folder, "material-icons.json"), "utf8")
  )
  const icons = Object.entries(manifest.iconDefinitions)
  return new Map(icons.map(([name, { iconPath }]) => [`file-icons/${name}.svg`, join(folder, iconPath)]))
}

/** Character maps, fonts, colour profiles and image decoders; not the engine that would run a file's scripts. */
const pdfData = () =>
  ["cmaps", "standard_fonts", "iccs", "wasm"].flatMap((folder) =>
    readdirSync(join(packages, "pdfjs-dist", folder))
      .filter((name) => !/quickjs/i.test(name))
      .map((name) => [`pdf/${folder}/${name}`, join(packages, "pdfjs-dist", folder, name)] as const)
  )
